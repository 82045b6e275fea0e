import { accessSync, constants, existsSync, readFileSync } from "node:fs";
import { dirname, join } from "node:path";
import type { UpdateStatus } from "@quorvel/core/bridge/shell";
import { messageOf } from "@quorvel/core/messageOf";
import type { DesktopHost, UpdateService } from "../../platform/desktopHost";
import { type FlatValues, parseFlatYaml } from "../../platform/updates/releaseFeed";
import { makeFakeUpdateService } from "./fakeUpdateService";
import {
  appImageInstallProblem,
  canRestartToUpdate,
  type InstallKind,
  installKind,
  needsToken,
  updateErrorText,
  whyNoUpdates,
} from "./updateRules";

/** The first check leaves the computer to the window and the drawing. */
export const FIRST_CHECK_AFTER_MS = 10_000;
export const CHECK_EVERY_MS = 14_400_000;

const MAX_VERSION = 40;

export interface UpdateListener {
  send(status: UpdateStatus): void;
  /** The names of the unsaved drawings. */
  unsaved(): readonly string[];
}

/** Keeps the installed application up to date, and never restarts it over an unsaved drawing. */
export class Updates {
  readonly #host: DesktopHost;
  readonly #listener: UpdateListener;
  readonly #settings: NodeJS.ProcessEnv;
  readonly #isFake: boolean;
  readonly #kind: InstallKind;
  readonly #feed: FlatValues | null;
  readonly #token: string | null;
  #service: UpdateService | null = null;
  #status: UpdateStatus = { kind: "idle" };
  #isRestarting = false;

  constructor(host: DesktopHost, listener: UpdateListener, settings = process.env) {
    this.#host = host;
    this.#listener = listener;
    this.#settings = settings;
    this.#isFake = settings.QUORVEL_PDF_FAKE_UPDATER === "1";
    const { platform, packaged: isPackaged } = host;
    const packageType = this.#readResource("package-type");
    this.#kind = this.#isFake ? "nsis" : installKind({ platform, isPackaged, settings, packageType });
    const feed = this.#readResource("app-update.yml");
    this.#feed = feed === null ? null : parseFlatYaml(feed);
    this.#token = needsToken(this.#feed) ? this.#readResource("update-token") : null;
  }

  /** Why this copy doesn't update itself; null when it does. */
  get reasonOff(): string | null {
    if (this.#isFake) return null;
    return whyNoUpdates(this.#kind, this.#feed !== null, needsToken(this.#feed) && !this.#token);
  }

  get current(): UpdateStatus {
    const status = this.#status;
    if (status.kind !== "ready") return status;
    return { ...status, canRestart: canRestartToUpdate(status, this.#listener.unsaved()) };
  }

  /** Checks now and then for as long as the application runs. */
  start(): void {
    if (this.reasonOff) return;
    setTimeout(() => void this.check(), FIRST_CHECK_AFTER_MS).unref();
    setInterval(() => void this.check(), CHECK_EVERY_MS).unref();
  }

  /** Tells the status again, to a new page or since a drawing was changed or saved. */
  refresh(): void {
    if (this.#status.kind !== "idle") this.#listener.send(this.current);
  }

  /** Gives the status once the check has ended; a download goes on. */
  async check(): Promise<UpdateStatus> {
    const { kind } = this.#status;
    if (this.reasonOff || kind === "downloading" || kind === "checking") return this.current;
    const problem = this.#kind === "appimage" && kind !== "ready" ? this.#appImageProblem() : null;
    if (problem) {
      this.#set({ kind: "error", message: problem });
      return this.current;
    }
    try {
      this.#service ??= this.#makeService();
      await this.#service.check();
      if ((this.#status as UpdateStatus).kind === "checking") this.#set({ kind: "none" });
    } catch (error) {
      this.#failed(error);
    }
    return this.current;
  }

  /** Ends the application to install an update, and starts it again. False when it mustn't. */
  restart(): boolean {
    if (!this.#service || !canRestartToUpdate(this.#status, this.#listener.unsaved())) return false;
    this.#isRestarting = true;
    this.#service.install({ silent: true, startAgain: true });
    return true;
  }

  /** The person answered the question about unsaved drawings by going on with them. */
  keepOpen(): void {
    if (!this.#isRestarting) return;
    this.#isRestarting = false;
    this.#service?.keepOpen();
  }

  /** Whether the application ends only to start again. */
  get isRestarting(): boolean {
    return this.#isRestarting;
  }

  /** Makes the simulated update service tell something. Without one nothing happens. */
  readonly tellFake = (event: string, detail?: unknown): void => {
    if (!this.#isFake) return;
    this.#service ??= this.#makeService();
    this.#service.events.emit(event as "progress", detail as number);
  };

  #makeService(): UpdateService {
    const feed = this.#token ? { ...this.#feed, private: true, token: this.#token } : this.#feed;
    const log = (line: string) => console.error("[update]", this.#redact(line));
    const service = this.#isFake
      ? makeFakeUpdateService(this.#host)
      : this.#host.makeUpdateService(this.#kind, { feed: feed ?? {}, log });
    if (!service) throw new Error(`No updater for ${this.#kind}`);
    const isReady = () => this.#status.kind === "ready";
    service.events.on("checking", () => isReady() || this.#set({ kind: "checking" }));
    service.events.on("none", () => isReady() || this.#set({ kind: "none" }));
    service.events.on("available", (version) => this.#found(version.slice(0, MAX_VERSION)));
    service.events.on("progress", (percent) => {
      if (this.#status.kind === "downloading") this.#set({ ...this.#status, percent: Math.round(percent) || 0 });
    });
    service.events.on("downloaded", (version) =>
      this.#set({ kind: "ready", version: version.slice(0, MAX_VERSION), canRestart: false }),
    );
    service.events.on("error", (error) => this.#failed(error));
    return service;
  }

  #found(version: string): void {
    const status = this.#status;
    const isHere = status.kind === "ready" && status.version === version;
    if (!isHere) this.#set({ kind: "downloading", version, percent: 0 });
  }

  /** A failed check doesn't hide an update that is here already. */
  #failed(error: unknown): void {
    if (this.#status.kind === "ready") return;
    const message = messageOf(error);
    console.error("[update]", "Update check failed:", this.#redact(message));
    this.#set({ kind: "error", message: updateErrorText(message) });
  }

  #set(status: UpdateStatus): void {
    this.#status = status;
    this.#listener.send(this.current);
  }

  #redact(text: string): string {
    return this.#token ? text.replaceAll(this.#token, "[token]") : text;
  }

  #appImageProblem(): string | null {
    const path = this.#settings.APPIMAGE;
    const isSound = path !== undefined && !path.includes("\0");
    const exists = isSound && existsSync(path);
    return appImageInstallProblem({ path, exists, isFolderWritable: isSound && isWritable(dirname(path)) });
  }

  /** The text of a file that an installed application brings along; null when there is none. */
  #readResource(name: string): string | null {
    if (!this.#host.packaged) return null;
    try {
      return readFileSync(join(this.#host.resources, name), "utf8").trim() || null;
    } catch {
      return null;
    }
  }
}

function isWritable(folder: string): boolean {
  try {
    accessSync(folder, constants.W_OK);
    return true;
  } catch {
    return false;
  }
}
