/** An installation of the program without a window, for tests of how several of them keep the same records. */
import { writeFileSync } from 'node:fs';
import { CloudAccount } from '../../src/class/cloud/account';
import { SyncTimer } from '../../src/class/cloud/schedule';
import { RecordSync } from '../../src/class/cloud/sync';
import { commandTree } from '../../src/class/commands/command_tree';
import { addCommand, updateCommand } from '../../src/class/commands/commands';
import { openDatabase } from '../../src/class/database/open';
import { DEFAULT_SETTINGS } from '../../src/class/settings/defaults';
import { common, requireHandle } from '../../src/common/common';
import { APP_ENTITIES } from '../../src/entity';
import type { SyncEvent } from '../../src/types/cloud_account';
import { type Handles, openHandles } from './handles';

/** A test does in one millisecond what people do one after the other, and the later of two changes is to stand. */
const { now } = Date;
let last = 0;
Date.now = () => {
  last = Math.max(last + 1, now());
  return last;
};

/** The process-wide handles are its own while it acts. */
export class Installation {
  private readonly data: Handles;
  private readonly handles: typeof common;
  account: CloudAccount;
  readonly events: SyncEvent[] = [];
  private sync: RecordSync;

  constructor() {
    this.data = openHandles();
    for (const [key, value] of Object.entries(DEFAULT_SETTINGS)) requireHandle('store').set(key, value);
    // Nothing is saved yet that a first snapshot could take.
    requireHandle('store').set('cloud.sync.initialized', 1);
    this.handles = { ...common };
    this.account = new CloudAccount(requireHandle('store'));
    this.sync = this.newSync();
  }

  private use(): void {
    Object.assign(common, this.handles);
  }

  private newSync(): RecordSync {
    return new RecordSync(requireHandle('store'), requireHandle('dataSource'), this.account, (event) =>
      this.events.push(event),
    );
  }

  /** What is only in memory is gone. */
  restart(): void {
    this.use();
    this.account = new CloudAccount(requireHandle('store'));
    this.sync = this.newSync();
  }

  copyDatabase(): Buffer {
    return this.do(() => requireHandle('dataSource').$client.serialize());
  }

  /** While it is closed, somebody puts the copy in the place of its database. */
  restoreDatabase(copy: Buffer): void {
    this.use();
    const { $client } = requireHandle('dataSource');
    $client.close();
    writeFileSync($client.name, copy);
    common.dataSource = openDatabase($client.name, APP_ENTITIES);
    Object.assign(this.handles, common);
    this.restart();
  }

  async signIn(account = 'ada'): Promise<void> {
    this.use();
    await this.account.login(account);
  }

  signOut(): void {
    this.use();
    this.account.logout();
  }

  async pull(): Promise<boolean> {
    this.use();
    return this.sync.pull();
  }

  async push(): Promise<SyncEvent[]> {
    this.use();
    this.events.length = 0;
    await this.sync.push();
    return this.events;
  }

  /** Keeps it in sync by itself, as its settings say. */
  startTimer(): SyncTimer {
    this.use();
    const timer = new SyncTimer(this.sync);
    timer.start();
    return timer;
  }

  do<T>(work: () => T): T {
    this.use();
    return work();
  }

  save(id: string, value: string): void {
    this.do(() =>
      commandIds().includes(id)
        ? updateCommand(id, { name: id, value })
        : addCommand({ name: id, value }, id),
    );
  }

  /** The saved commands, as "id=value". */
  commands(): string[] {
    return this.do(() => commandTree.listRecords().map(({ id, value }) => `${id}=${value}`)).sort();
  }

  position(): number {
    return this.do(() => requireHandle('store').get('cloud.sync.lastServerSeq'));
  }

  waiting(): number {
    this.use();
    return requireHandle('dataSource').$client.prepare('SELECT * FROM cloud_sync WHERE synced = 0').all()
      .length;
  }

  close(): void {
    this.use();
    this.data.close();
  }
}

const commandIds = () => commandTree.listRecords().map((command) => command.id);
