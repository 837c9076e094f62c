import type { FormItemRule } from 'element-plus';
import { t } from '../../locales';
import type { TextPath } from '../../locales/paths';

export function requiredRule(message: TextPath): FormItemRule {
  return { required: true, message: t(message), trigger: 'blur' };
}

/**
 * Requires a value in a field that can also be filled by choosing from a list or a file. The message
 * disappears as soon as that is done.
 */
export function pickedRule(message: TextPath): FormItemRule {
  return { required: true, message: t(message), trigger: ['blur', 'change'] };
}

/** Requires a valid port. An empty field counts as port 0. */
export function portRule(message: TextPath): FormItemRule {
  return {
    required: true,
    validator: (_, port, report) => report(port > 0 && port <= 65535 ? undefined : new Error(t(message))),
    trigger: ['blur', 'change'],
  };
}
