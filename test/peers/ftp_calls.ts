/** The calls of the FTP screen as a test makes them, and the end of all that they have opened. */
import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, afterEach, beforeAll, beforeEach } from 'vitest';
import { type AppDatabase, openDatabase } from '../../src/class/database/open';
import { common } from '../../src/common/common';
import { TRANSFER_ENTITIES } from '../../src/entity';
import { FtpOperator } from '../../src/services/ftp';
import type { ServiceResult } from '../../src/types/service_result';
import { removeFolder } from '../remove_folder';
import { type Handles, openHandles } from './handles';
import { agreeing } from './person';

export function useFtp() {
  let data: Handles;
  const ends: (() => unknown)[] = [];
  // The queue of transfers keeps the one that it has begun with.
  const folder = mkdtempSync(join(tmpdir(), 'kv-transfers-'));
  let transfers: AppDatabase;
  beforeAll(() => {
    transfers = openDatabase(join(folder, 'transfers.db'), TRANSFER_ENTITIES, 'write-ahead log');
  });
  beforeEach(() => {
    data = openHandles();
    common.transferDataSource = transfers;
  });
  afterEach(async () => {
    for (const end of ends.splice(0)) await end();
    common.transferDataSource = null;
    data.close();
  });
  afterAll(() => {
    transfers.$client.close();
    removeFolder(folder);
  });

  async function given<T>(result: Promise<ServiceResult<T>>): Promise<T> {
    const answer = await result;
    if (!answer.ok) throw new Error(answer.error);
    return answer.data;
  }

  return {
    handles: () => data,
    /** What runs after each test, in this order. */
    ends,
    given,
    /** What a call gives, or its error. */
    async told<T>(result: Promise<ServiceResult<T>>): Promise<T | string> {
      const answer = await result;
      return answer.ok ? answer.data : answer.error;
    },
    async open(access: Parameters<typeof FtpOperator.connect>[0]): Promise<string> {
      const id = await given(agreeing(FtpOperator.connect(access)));
      ends.unshift(() => FtpOperator.disconnect(id));
      return id;
    },
    names: async (id: string, path: string) =>
      (await given(FtpOperator.list(id, path))).map(({ name }) => name),
  };
}
