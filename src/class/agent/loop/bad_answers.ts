/**
 * Answers that are of no use, although the service works: how each kind is recognised, and what the model is
 * told of it.
 */
import { MALFORMED_CALL, TOO_LONG_REQUEST } from '../../ai/protocols/adapter_error';
import { readFailure } from './model_retry';

/** `withheld` means that the service itself has stopped the answer. */
export type BadAnswer = 'cut' | 'too_long' | 'malformed' | 'withheld' | 'empty';

/** After more useless answers in a row the run fails, as another one would be no better. */
export const MAX_BAD_ANSWERS = 3;

/** What the model is told after each kind of answer. If the request was too long, it is shortened instead. */
export const ADVICE: Readonly<Record<BadAnswer, string | undefined>> = {
  cut: '你上一次的回答达到长度上限而被截断，没有生效。请分成几部分：较长的内容分多次写入，一次只调用一个工具。',
  too_long: undefined,
  malformed: '你上一次的工具调用格式有误，服务没有接受。请严格按照工具的参数定义重新调用。',
  withheld: '服务没有放行你上一次的回答。请换一种方式继续完成任务。',
  empty: '你上一次的回答是空的。请继续：调用需要的工具，或者给出最终回答。',
};

const REFUSALS = [0, 400, 413, 422, 500];

/** Undefined for a failure of another kind. */
export function badAnswerIn(error: unknown): BadAnswer | undefined {
  const { status, code, reason, said } = readFailure(error);
  const text = `${code} ${reason} ${said}`;
  if (code === 'incomplete_response') {
    if (MALFORMED_CALL.test(reason)) return 'malformed';
    if (TOO_LONG_REQUEST.test(reason)) return 'too_long';
    return /length|max.*tokens/i.test(reason) ? 'cut' : 'withheld';
  }
  if (!REFUSALS.includes(status)) return undefined;
  if (MALFORMED_CALL.test(text)) return 'malformed';
  return status === 413 || TOO_LONG_REQUEST.test(text) ? 'too_long' : undefined;
}
