/** Puts a new text in the place of an old one with as few questions to the server as possible. */
import { type FileInfo, FTPError } from 'basic-ftp';
import { Refusal } from '../../common/errors';
import { OWNER_FILLS, READ_RIGHTS, WRITE_RIGHTS } from '../../common/file_rights';
import { say } from '../../common/say';
import { CopyBeside } from '../storage/kept_part';
import { CutUpload, type FtpCommands, isAccepted } from './commands';
import { besidePath, ownersOf, removeFile, rightsOf, setRights } from './new_file';
import type { StoreOptions } from './store_file';

/** The new file can't take the place of the old one: never, or only step by step. */
class Unlike extends Error {
  constructor(readonly isFinal: boolean) {
    super();
  }
}

/**
 * Puts a file with the new text in the place of the old one. The new file itself shows who owns it, and
 * whatever can be asked while a data connection is being opened is asked then. Gives false where the old file
 * has to be written over, and undefined where all this has to be done step by step. In both cases the old
 * file is as it was.
 */
export async function swapText(
  commands: FtpCommands,
  path: string,
  text: Buffer,
  existing: FileInfo,
  { beforeChange }: StoreOptions,
): Promise<boolean | undefined> {
  const rights = rightsOf(existing);
  let isBegun = false;
  let isInstalled = false;
  const remove = async (beside: string) => isInstalled || !isBegun || removeFile(commands, beside);
  const copy = new CopyBeside({ place: commands.place, remove });
  /** If this login may not set the mode that the old file has, it doesn't own the file. */
  const requireOurs = async () => {
    if (rights !== undefined && !(await setRights(commands, path, rights))) throw new Unlike(true);
    isBegun = true;
  };
  try {
    await copy.hold(besidePath(path), async (beside) => {
      if (rights === undefined || (rights & READ_RIGHTS) === READ_RIGHTS) {
        await commands.upload(text, beside, { meanwhile: requireOurs });
      } else {
        // The file gets the old rights before its text, so that nobody reads it who may not read the old
        // file.
        await commands.upload(Buffer.alloc(0), beside, { meanwhile: requireOurs });
        const meanwhile = () => requireRights(commands, beside, rights | OWNER_FILLS);
        await commands.upload(text, beside, { meanwhile });
      }
      let compared: Promise<void> | undefined;
      const compare = () => {
        compared ??= requireAlike(commands, beside, text.length, existing);
        return compared;
      };
      await beforeChange?.(compare);
      await compare();
      isInstalled = await isAccepted(commands.rename(beside, path));
      commands.replacesByRename = isInstalled;
    });
    return isInstalled;
  } catch (error) {
    if (error instanceof Unlike) return error.isFinal ? false : undefined;
    if (error instanceof FTPError) return undefined;
    throw error instanceof CutUpload ? error.reason : error;
  }
}

/**
 * Fails unless the new file is whole and belongs to the same people as the old one: a web server may read it only as a
 * member of its group.
 */
async function requireAlike(
  commands: FtpCommands,
  beside: string,
  size: number,
  existing: FileInfo,
): Promise<void> {
  const made = await commands.look(beside);
  if (!made) throw new Unlike(false);
  if (made.size < size) throw new CutUpload(new Refusal(say('FTP_UPLOAD_CUT_KEPT')));
  if ((existing.user || existing.group) && ownersOf(made) !== ownersOf(existing)) throw new Unlike(true);
  const [given, rights] = [rightsOf(made), rightsOf(existing)];
  if (given === undefined || rights === undefined || given === rights) return;
  // Others were allowed to write into the new file, and may have done so.
  if ((given & ~rights & ~OWNER_FILLS & WRITE_RIGHTS) !== 0) throw new Unlike(false);
  await requireRights(commands, beside, rights);
}

async function requireRights(commands: FtpCommands, path: string, rights: number): Promise<void> {
  if (!(await setRights(commands, path, rights))) throw new Unlike(false);
}
