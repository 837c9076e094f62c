import { Command, CommandGroup, CommandSort } from '../../entity/command';
import type { SavedCommand } from '../../types/saved_command';
import { SavedTree } from '../ordered_tree/saved_tree';

/** The saved commands in their groups. */
export const commandTree = new SavedTree<'command', SavedCommand>({
  type: 'command',
  records: Command,
  groups: CommandGroup,
  positions: CommandSort,
  synced: { records: 'command', groups: 'command_group' },
});
