import type { FormItemRule } from 'element-plus';
import { t } from '../../locales';
import type { TextPath } from '../../locales/paths';

export function requiredRule(message: TextPath): FormItemRule {
  return { required: true, message: t(message), trigger: 'blur' };
}

/** For a field that is also filled by a pick from a list or a file: the message goes at once when it is. */
export function pickedRule(message: TextPath): FormItemRule {
  return { required: true, message: t(message), trigger: ['blur', 'change'] };
}

/** An empty field counts as port 0. */
export function portRule(message: TextPath): FormItemRule {
  return {
    required: true,
    validator: (_, port, report) => report(port > 0 && port <= 65535 ? undefined : new Error(t(message))),
    trigger: ['blur', 'change'],
  };
}
