import { mkdir, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { requireHandle, sendToPage } from '../../common/common';
import { Refusal } from '../../common/errors';
import { lazy } from '../../common/lazy';
import { startAgainAtEnd } from '../../common/restart';
import { say } from '../../common/say';
import { tellFailure } from '../../common/tell_failure';
import type { Shell } from '../../shell/types';
import { type Release, type UpdateEvent, UpdateStatus } from '../../types/app_update';
import { CloudCode, requestCloud } from '../cloud/request';
import { isLaterVersion } from '../version_order';
import { download, readFeed } from './feed';
import { findInstallation, install } from './installation';

/** The time for the person to read the last message before the program ends. */
const QUIT_DELAY_MS = 2000;

/** Brings the program to the newest version when the person asks for it. */
export class AppUpdate {
  private running: Promise<void> | undefined;
  /** True when a newer build is installed beside the running one. The next start tries it. */
  private isPrepared = false;
  /** True while the person waits for the update, and expects the program to end. */
  private isAwaited = false;
  private quitting: NodeJS.Timeout | undefined;

  constructor(
    private readonly shell: Shell,
    private readonly notify: (event: UpdateEvent) => void,
  ) {}

  async versions(): Promise<Release[]> {
    return (await requestCloud<Release[]>({ path: '/client/versions' })).data;
  }

  /** Settles once the update has begun, or has ended early. Everything else is reported by events. */
  async start(): Promise<void> {
    this.isAwaited = true;
    if (this.isPrepared) this.quitForUpdate();
    if (this.isPrepared || this.running) return;
    const reply = await requestCloud<{ version?: string; url?: string } | null>({
      path: '/client/last_version',
    });
    const { version, url } = reply.data ?? {};
    if (reply.code !== CloudCode.success) this.fail(reply.message);
    else if (!url) this.fail(say('UPDATE_ADDRESS_UNKNOWN'));
    else if (version === this.shell.facts.version) this.reportNone();
    else {
      this.running ??= this.run(url).finally(() => {
        this.running = undefined;
      });
    }
  }

  /**
   * Call this when the person goes on working. The program then doesn't end by itself, and the newer build
   * waits for the next start.
   */
  leave(): void {
    this.isAwaited = false;
  }

  private async run(feed: string): Promise<void> {
    try {
      this.notify({ status: UpdateStatus.CHECKING, message: say('UPDATE_CHECKING') });
      const { facts } = this.shell;
      const installation = findInstallation(facts);
      if (!installation) throw new Refusal(say('UPDATE_NOT_INSTALLED'));
      const release = await readFeed(feed, `${facts.platform}-${process.arch}`, installation.publicKey);
      if (!isLaterVersion(release.version, facts.version)) {
        this.reportNone();
        return;
      }
      this.notify({
        status: UpdateStatus.AVAILABLE,
        message: say('UPDATE_FOUND', { version: release.version }),
      });
      const folder = join(facts.userData, 'updates');
      // Removes a download that was cut off when the program ended, since nothing else would.
      await rm(folder, { recursive: true, force: true });
      await mkdir(folder, { recursive: true });
      const archive = join(folder, release.file);
      await download(feed, release, archive, this.progressReporter());
      await install(archive, installation);
      this.isPrepared = true;
      this.quitForUpdate();
    } catch (error) {
      this.fail(tellFailure(error));
    }
  }

  /** Unsaved work may keep the program from ending. The person then has to ask for the update again. */
  private quitForUpdate(): void {
    this.notify({ status: UpdateStatus.DOWNLOADED, message: say('UPDATE_DOWNLOADED') });
    // A second quit would count as the person's answer to the question that the first one has opened.
    clearTimeout(this.quitting);
    this.quitting = setTimeout(() => {
      if (!this.isAwaited) return;
      const { platform, userData } = this.shell.facts;
      if (platform !== 'darwin') startAgainAtEnd(userData);
      this.shell.quit();
    }, QUIT_DELAY_MS);
  }

  /** Reports each percentage only once, since a fast download arrives in thousands of pieces. */
  private progressReporter(): (percent: number) => void {
    let last = '';
    return (percent) => {
      const progress = percent.toFixed(2);
      if (progress === last) return;
      last = progress;
      this.notify({
        status: UpdateStatus.DOWNLOADING,
        message: say('UPDATE_PROGRESS', { progress }),
        progress,
      });
    };
  }

  private reportNone(): void {
    this.notify({ status: UpdateStatus.NO_AVAILABLE, message: say('UPDATE_NONE') });
  }

  private fail(message: string): void {
    this.notify({ status: UpdateStatus.ERROR, message });
  }
}

export const appUpdate = lazy(
  () => new AppUpdate(requireHandle('shell'), (event) => sendToPage('update', event)),
);
