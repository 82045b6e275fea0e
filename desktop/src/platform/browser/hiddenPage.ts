import { mkdir, rm } from "node:fs/promises";
import type { HiddenPage, HiddenPageOptions, PaperPrintOptions } from "../desktopHost";
import { type BrowserEvent, BrowserProcess } from "./browserProcess";
import { attachFirstPage, type BrowserPage } from "./firstPage";
import { hiddenPageSwitches } from "./launchOptions";

/** How much of a printed page is taken at once. */
const PART_BYTES = 2 ** 20;
/** For the browser to end by itself. */
const CLOSE_MS = 2000;

/**
 * Opens an empty page in a browser of its own, which shows no window. Its profile lies in `profile` for as long as the
 * page lives.
 */
export async function openHiddenPage(
  program: string,
  profile: string,
  options: HiddenPageOptions,
): Promise<HiddenPage> {
  await rm(profile, { recursive: true, force: true }); // left by a run that was killed
  await mkdir(profile, { recursive: true, mode: 0o700 });
  const browser = new BrowserProcess(program, hiddenPageSwitches(profile, options));
  try {
    const page = new BrowserHiddenPage(browser, await attachFirstPage(browser), profile, options);
    await page.prepare();
    return page;
  } catch (error) {
    await endBrowser(browser, profile);
    throw error;
  }
}

async function endBrowser(browser: BrowserProcess, profile: string): Promise<void> {
  browser.send("Browser.close").catch(() => {}); // it may have ended already
  const kill = setTimeout(() => browser.kill(), CLOSE_MS); // it leaves a folder behind then
  await browser.ended;
  clearTimeout(kill);
  await rm(profile, { recursive: true, force: true, maxRetries: 10 }).catch(() => {}); // the next page removes it
}

class BrowserHiddenPage implements HiddenPage {
  readonly #browser: BrowserProcess;
  readonly #page: BrowserPage;
  readonly #profile: string;
  readonly #options: HiddenPageOptions;
  #loaded = () => {};

  constructor(browser: BrowserProcess, page: BrowserPage, profile: string, options: HiddenPageOptions) {
    this.#browser = browser;
    this.#page = page;
    this.#profile = profile;
    this.#options = options;
    browser.listen((event) => this.#follow(event));
  }

  async prepare(): Promise<void> {
    const { userAgent } = await this.#browser.send<{ userAgent: string }>("Browser.getVersion");
    await Promise.all([
      this.#browser.send("Browser.grantPermissions", { permissions: [] }), // which refuses all others
      this.#browser.send("Browser.setDownloadBehavior", { behavior: "deny" }),
      this.#command("Page.enable"),
      // Some sites turn away a browser that says it has no window.
      this.#command("Emulation.setUserAgentOverride", { userAgent: userAgent.replace("Headless", "") }),
      this.#watch(this.#page.sessionId),
    ]);
  }

  async load(url: string): Promise<void> {
    const loaded = new Promise<void>((resolve) => {
      this.#loaded = resolve;
    });
    const { errorText } = await this.#command<{ errorText?: string }>("Page.navigate", { url });
    if (errorText) throw new Error(errorText);
    const ended = this.#browser.ended.then((reason) => Promise.reject(new Error(`the browser ended (${reason})`)));
    await Promise.race([loaded, ended]);
  }

  async describe(): Promise<{ title: string; url: string }> {
    const history = await this.#command<{ currentIndex: number; entries: { title: string; url: string }[] }>(
      "Page.getNavigationHistory",
    );
    const { title, url } = history.entries[history.currentIndex]!;
    return { title, url };
  }

  async print(
    { paper, landscape, margin, backgrounds }: PaperPrintOptions,
    maxBytes: number,
  ): Promise<Uint8Array | null> {
    const { stream } = await this.#command<{ stream: string }>("Page.printToPDF", {
      paperWidth: paper.width,
      paperHeight: paper.height,
      landscape,
      marginTop: margin,
      marginBottom: margin,
      marginLeft: margin,
      marginRight: margin,
      printBackground: backgrounds,
      transferMode: "ReturnAsStream",
    });
    const parts: Buffer[] = [];
    for (let length = 0; ; ) {
      const part = await this.#command<{ data: string; eof: boolean }>("IO.read", { handle: stream, size: PART_BYTES });
      const bytes = Buffer.from(part.data, "base64");
      parts.push(bytes);
      length += bytes.length;
      if (length > maxBytes) return null;
      if (part.eof) return new Uint8Array(Buffer.concat(parts));
    }
  }

  close(): Promise<void> {
    return endBrowser(this.#browser, this.#profile);
  }

  #command<Result>(method: string, params: object = {}, sessionId = this.#page.sessionId): Promise<Result> {
    return this.#browser.send<Result>(method, params, sessionId);
  }

  /** Has every request of a page wait for its answer, and those of all frames and workers that it makes. */
  async #watch(sessionId: string): Promise<void> {
    const children = { autoAttach: true, waitForDebuggerOnStart: true, flatten: true };
    await this.#command("Fetch.enable", { patterns: [{ urlPattern: "*" }] }, sessionId).catch(() => {}); // some workers load nothing
    await this.#command("Target.setAutoAttach", children, sessionId);
  }

  #follow({ method, params, sessionId }: BrowserEvent): void {
    if (method === "Target.attachedToTarget" && sessionId) void this.#admit(params.sessionId as string);
    if (method === "Fetch.requestPaused") void this.#decide(params as unknown as PausedRequest, sessionId);
    if (sessionId !== this.#page.sessionId) return;
    if (method === "Page.loadEventFired") this.#loaded();
    if (method === "Page.javascriptDialogOpening") {
      this.#command("Page.handleJavaScriptDialog", { accept: params.type === "beforeunload" }).catch(() => {});
    }
  }

  async #admit(sessionId: string): Promise<void> {
    try {
      await this.#watch(sessionId);
      await this.#command("Runtime.runIfWaitingForDebugger", {}, sessionId);
    } catch {
      // It has ended already. One that can't be watched keeps waiting.
    }
  }

  async #decide({ requestId, request }: PausedRequest, sessionId?: string): Promise<void> {
    const isOwnContent = /^(?:data|blob):/i.test(request.url);
    const isAllowed =
      isOwnContent || (await Promise.resolve(this.#options.allowRequest(request.url)).catch(() => false));
    const answer = isAllowed
      ? this.#command("Fetch.continueRequest", { requestId }, sessionId)
      : this.#command("Fetch.failRequest", { requestId, errorReason: "BlockedByClient" }, sessionId);
    await answer.catch(() => {}); // nobody waits for it any more
  }
}

interface PausedRequest {
  requestId: string;
  request: { url: string };
}
