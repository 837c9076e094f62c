/*
 * Builds the Python source of the worker that handles files in a distribution. Raw module texts
 * are combined with three small modules generated here from TypeScript constants, so host and
 * guest work with the same limits and path rules. joinGuestProgram runs the modules in the order
 * of the record and then the worker's own text.
 */
import { MAX_CHANGED_BYTES } from '../../../../../local/changed_file_limit';
import { HEADING_LENGTH } from '../../../policy/redaction';
import { PRIVATE_PATH, SECRET_PATH } from '../../../policy/sensitive_paths';
import {
  LOG_NAMES,
  MAX_SEARCHED_MIB,
  MAX_TOLD_PATHS,
  PACKED_NAMES,
  SYSTEM_FILES,
} from '../../../resources/searched_files';
import { joinGuestProgram } from '../guest_program';
import browsing from './guest/browsing.py?raw';
import changing from './guest/changing.py?raw';
import inspection from './guest/inspection.py?raw';
import pinnedFolder from './guest/pinned_folder.py?raw';
import reading from './guest/reading.py?raw';
import worker from './guest/worker.py?raw';

/**
 * JSON text serves as a Python literal here. That holds only while the values contain no true,
 * false or null, which Python spells differently.
 */
const searchedFiles = `LOG_NAMES = ${JSON.stringify(LOG_NAMES)}
PACKED_NAMES = ${JSON.stringify(PACKED_NAMES)}
MAX_SEARCHED_MIB = ${MAX_SEARCHED_MIB}
MAX_TOLD_PATHS = ${MAX_TOLD_PATHS}
SYSTEM_FILES = ${JSON.stringify(SYSTEM_FILES)}
HEADING_LENGTH = ${HEADING_LENGTH}`;

const fileLimits = `MAX_WHOLE_BYTES = ${MAX_CHANGED_BYTES}`;

const secretPaths = `SECRET_PATH = ${JSON.stringify(SECRET_PATH)}
PRIVATE_PATH = ${JSON.stringify(PRIVATE_PATH)}`;

/** The program that works on files in a distribution. Each module comes after those that it needs. */
export const WSL_FILE_WORKER = joinGuestProgram(
  {
    ...{
      pinned_folder: pinnedFolder,
      secret_paths: secretPaths,
      searched_files: searchedFiles,
      file_limits: fileLimits,
    },
    ...{ reading, inspection, browsing, changing },
  },
  worker,
);
