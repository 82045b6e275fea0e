/*
 * Turns a request for a web address into the bytes of a PDF or a sentence that says why not. A
 * request is parsed, then run by the shell's one printer, which starts a proxy for this job alone,
 * opens a hidden page on it, loads, waits, prints, and closes both again. The address check and
 * the proxy share the same pins, so what was checked is what gets connected to. Failures travel as
 * `WebPageError` codes until `print` turns them into text.
 */
import { lookup } from "node:dns/promises";
import { setTimeout as wait } from "node:timers/promises";
import type { WebPageRequest, WebPageResult } from "@quorvel/core/bridge/shell";
import type { Size } from "@quorvel/core/geometry/geometry";
import type { DesktopHost, HiddenPage } from "../platform/desktopHost";
import type { Shell } from "../startup/shell";
import { startPinnedProxy } from "./pinnedProxy";
import {
  checkWebUrl,
  marginInches,
  parseWebPageRequest,
  type ResolveHost,
  WEB_PAGE_LIMITS,
  type WebPageErrorCode,
  webPageErrorText,
} from "./webAddress";

const WINDOW_SIZE: Size = { width: 1280, height: 900 };
/** In inches. */
const PAPER: Readonly<Record<WebPageRequest["size"], Size>> = {
  A4: { width: 8.27, height: 11.69 },
  Letter: { width: 8.5, height: 11 },
  A3: { width: 11.69, height: 16.54 },
};
/** For scripts that draw once the page has loaded. */
const SETTLE_MS = 400;
const MAX_TITLE = 200;

/** A failure that the page is told of. */
class WebPageError extends Error {
  constructor(readonly code: WebPageErrorCode) {
    super(code);
  }
}

/** Turns web pages into PDFs, one at a time. They load where they reach nothing of the application or the computer. */
export class WebPagePrinter {
  readonly #host: Pick<DesktopHost, "openHiddenPage">;
  readonly #resolve: ResolveHost;
  readonly #limits: { loadMs: number; totalMs: number; pdfBytes: number };
  /**
   * Set before the first await in `print`, so two calls can't both find it false.
   */
  #isBusy = false;

  /**
   * `allAddresses` is declared further down, which works because a default is evaluated when the
   * constructor is called, not when the class is defined.
   */
  constructor(host: Pick<DesktopHost, "openHiddenPage">, resolve = allAddresses, limits = {}) {
    this.#host = host;
    this.#resolve = resolve;
    this.#limits = { ...WEB_PAGE_LIMITS, ...limits };
  }

  async print(request: WebPageRequest): Promise<WebPageResult> {
    if (this.#isBusy) return { ok: false, error: webPageErrorText("busy") };
    this.#isBusy = true;
    try {
      // The await matters: without it a rejection would bypass the catch, and the flag would be
      // cleared while the page is still being read.
      return await this.#run(request);
    } catch (error) {
      const isKnown = error instanceof WebPageError;
      if (!isKnown) console.error("web page: load failed:", (error as Error).message);
      return { ok: false, error: webPageErrorText(isKnown ? error.code : "load-failed") };
    } finally {
      this.#isBusy = false;
    }
  }

  async #run(request: WebPageRequest): Promise<WebPageResult> {
    const proxy = await startPinnedProxy(this.#resolve);
    // Asked for the first address and handed to the hidden page for its requests. The check of the
    // URL comes first because it needs no lookup; `pinned` may use up one of the hosts that the
    // job is allowed, and gives null once they are spent.
    const mayLoad = async (address: string) => {
      const checked = checkWebUrl(address);
      return checked.ok && (await proxy.pinned(checked.url.hostname)) !== null;
    };
    // Stays null when the address is refused or the page can't be opened; then only the proxy is
    // left to close.
    let page: HiddenPage | null = null;
    try {
      if (!(await mayLoad(request.url))) throw new WebPageError("refused");
      page = await this.#host.openHiddenPage({ size: WINDOW_SIZE, proxyPort: proxy.port, allowRequest: mayLoad });
      // The total time starts once the page is open. Awaited here so that the page isn't closed
      // under its own work.
      return await within(this.#limits.totalMs, this.#loadAndPrint(page, request));
    } finally {
      await page?.close();
      await proxy.close();
    }
  }

  async #loadAndPrint(page: HiddenPage, request: WebPageRequest): Promise<WebPageResult> {
    // This limit runs inside the total one: by default 30 of the 60 seconds, which leaves the rest
    // for settling and printing.
    await within(this.#limits.loadMs, page.load(request.url));
    await wait(SETTLE_MS);
    const { size, landscape, margin, backgrounds } = request;
    const options = { paper: PAPER[size], landscape, margin: marginInches(margin), backgrounds };
    const bytes = await page.print(options, this.#limits.pdfBytes);
    if (!bytes) throw new WebPageError("too-large");
    const { title, url } = await page.describe();
    // The page's own address comes first, as it may differ from the one asked for after a
    // redirect.
    return { ok: true, bytes, title: title.slice(0, MAX_TITLE), url: url || request.url };
  }
}

/**
 * Gives the result of the work, or fails with `timeout` when the limit passes first. The work
 * itself is not stopped by that; `#run` ends it by closing the page. Aborting clears the timer,
 * which would otherwise keep running after quick work.
 */
async function within<Result>(limitMs: number, work: Promise<Result>): Promise<Result> {
  const limit = new AbortController();
  const tooLate = wait(limitMs, undefined, { signal: limit.signal }).then(() => {
    throw new WebPageError("timeout");
  });
  tooLate.catch(() => {}); // the work was quicker
  work.catch(() => {}); // the time was over before it failed
  return Promise.race([work, tooLate]).finally(() => limit.abort());
}

/** In the order in which the system would try them. */
const allAddresses: ResolveHost = async (host) =>
  (await lookup(host, { all: true, verbatim: true })).map(({ address }) => address);

/** Lets the page have a web page as a PDF. */
export function answerWebPages({ host, page }: Shell): void {
  // Made once per shell, so all requests of its page share one busy flag.
  const printer = new WebPagePrinter(host);
  page.answer("desktop:web-page", async (value) => {
    const parsed = parseWebPageRequest(value);
    return parsed.ok ? printer.print(parsed.request) : parsed;
  });
}
