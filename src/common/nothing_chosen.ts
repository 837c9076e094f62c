import { NOTHING_CHOSEN } from '../types/service_result';
import { CodedError } from './errors';
import { say } from './say';

/** Thrown when a person closes the dialog in which a file or folder was to be chosen. */
export const nothingChosen = () => new CodedError(say('NOTHING_CHOSEN'), NOTHING_CHOSEN);
