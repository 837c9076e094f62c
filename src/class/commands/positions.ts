/*
 * Holds the one `Positions` object over `CommandSort` that the group functions share.
 */
import { CommandSort } from '../../entity/command';
import { Positions } from '../ordered_tree/positions';

export const positions = new Positions(CommandSort);
