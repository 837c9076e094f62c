import { NOTHING_CHOSEN } from '../types/service_result';
import { CodedError } from './errors';
import { say } from './say';

/** The error for when the person closes a dialog without choosing a file or folder. */
export const nothingChosen = () => new CodedError(say('NOTHING_CHOSEN'), NOTHING_CHOSEN);
