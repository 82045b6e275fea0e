import { rm } from "node:fs/promises";
import { Emitter } from "@quorvel/core/events/emitter";
import type { UpdateEvents, UpdateService, UpdateServiceOptions } from "../desktopHost";
import type { StartCommand } from "../system/startAgain";
import { downloadRelease } from "./downloadRelease";
import type { Installation } from "./installRelease";
import { findRelease, isNewer, type UpdatedInstall } from "./releaseFeed";

export interface ReleaseUpdatesOptions extends UpdateServiceOptions {
  readonly kind: UpdatedInstall;
  /** The version that runs. */
  readonly version: string;
  /** Where updates gather until the application ends. */
  readonly folder: string;
  readonly fetch: typeof fetch;
  readonly install: (installation: Installation) => void;
  /** Ends the application, and starts it again if that is wanted. */
  readonly end: (startsAgain: boolean) => void;
  /** Told when the application doesn't end, so that it won't start again later. */
  readonly keepOpen: () => void;
}

/** Downloads new versions from where releases lie, and installs the newest when the application ends. */
export class ReleaseUpdates implements UpdateService {
  readonly events = new Emitter<UpdateEvents>();
  readonly #options: ReleaseUpdatesOptions;
  #ready: { readonly version: string; readonly update: string } | null = null;
  #isSilent = true;

  constructor(options: ReleaseUpdatesOptions) {
    this.#options = options;
  }

  async check(): Promise<void> {
    const { feed, kind, fetch, version, log } = this.#options;
    this.events.emit("checking");
    const release = await findRelease(feed, kind, fetch);
    if (!isNewer(release.version, version)) {
      if (!this.#ready) await rm(this.#options.folder, { recursive: true, force: true }); // it was installed
      return this.events.emit("none");
    }
    if (release.version === this.#ready?.version) return;
    log(`Version ${release.version} is there.`);
    this.events.emit("available", release.version);
    const tellPercent = (percent: number) => this.events.emit("progress", percent);
    downloadRelease(release, this.#options.folder, fetch, tellPercent).then(
      (update) => {
        this.#ready = { version: release.version, update };
        this.events.emit("downloaded", release.version);
      },
      (error) => this.events.emit("error", error),
    );
  }

  install({ silent, startAgain }: { silent: boolean; startAgain: boolean }): void {
    this.#isSilent = silent;
    this.#options.end(startAgain);
  }

  keepOpen(): void {
    this.#options.keepOpen();
  }

  /**
   * Called when nothing else is left to do. True when an update is being installed, which then starts the application
   * again by itself.
   */
  finish(next: StartCommand | null): boolean {
    if (!this.#ready) return false;
    try {
      this.#options.install({ update: this.#ready.update, silent: this.#isSilent, next });
      return true;
    } catch (error) {
      this.#options.log(`The update could not be installed: ${(error as Error).message}`);
      return false;
    }
  }
}
