import { PRIVATE_PATH, SECRET_PATH } from '../../../policy/sensitive_paths';
import { joinGuestProgram } from '../guest_program';
import browsing from './guest/browsing.py?raw';
import changing from './guest/changing.py?raw';
import inspection from './guest/inspection.py?raw';
import pinnedFolder from './guest/pinned_folder.py?raw';
import reading from './guest/reading.py?raw';
import worker from './guest/worker.py?raw';

const secretPaths = `SECRET_PATH = ${JSON.stringify(SECRET_PATH)}
PRIVATE_PATH = ${JSON.stringify(PRIVATE_PATH)}`;

/** What does everything with files of a distribution. Each module comes after those that it needs. */
export const WSL_FILE_WORKER = joinGuestProgram(
  { pinned_folder: pinnedFolder, secret_paths: secretPaths, reading, inspection, browsing, changing },
  worker,
);
