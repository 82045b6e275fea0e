import { Emitter } from "@quorvel/core/events/emitter";
import type { ContentsEvents, NavigationRequest, PageContents } from "../desktopHost";
import { HOST_TOOLS, type HostTools } from "../page/hostTools";
import { SERVED_ORIGIN, toAppUrl, toServedUrl } from "../pages/addresses";
import type { BrowserProcess } from "./browserProcess";
import { type BrowserPage, toggleDeveloperTools } from "./firstPage";

interface RemoteValue {
  value?: unknown;
  objectId?: string;
}

interface Evaluation {
  result: RemoteValue;
  exceptionDetails?: { text: string; exception?: { description?: string } };
}

export interface ContentsParts {
  browser: BrowserProcess;
  page: BrowserPage;
  send: (channel: string, args: unknown[]) => void;
  /** Runs before a page is loaded from outside. */
  beforeLoad: () => Promise<void>;
  /** Leads the new window to its first page. */
  showFirst: (url: string) => void;
}

/** The page in the application's window. */
export class BrowserContents implements PageContents {
  readonly events = new Emitter<ContentsEvents>();
  readonly #parts: ContentsParts;
  #url = "";
  #hasFirst = false;
  #hasCrashed = false;
  #allowNavigation: (request: NavigationRequest) => boolean = () => false;

  constructor(parts: ContentsParts) {
    this.#parts = parts;
    parts.browser.listen(({ method, params, sessionId }) => {
      if (sessionId !== parts.page.sessionId) return;
      if (method === "Inspector.targetCrashed") this.#crashed();
      if (method !== "Page.frameNavigated") return;
      const { parentId, url } = params.frame as { parentId?: string; url: string };
      if (parentId === undefined && url.startsWith(SERVED_ORIGIN)) this.#url = toAppUrl(url);
    });
  }

  get url(): string {
    return this.#url;
  }

  async load(url: string): Promise<void> {
    const isReady = this.#parts.beforeLoad();
    if (!this.#hasFirst) {
      this.#hasFirst = true;
      this.#parts.showFirst(toServedUrl(url)); // the browser is done long before the page's code runs
      return isReady;
    }
    await isReady;
    // Replaces the page before it, so that there is no way back.
    await this.evaluate(`location.replace(${JSON.stringify(toServedUrl(url))})`);
  }

  async reload(): Promise<void> {
    if (!this.#hasCrashed) await this.evaluate("location.reload()");
    else {
      this.#hasCrashed = false;
      await this.command("Page.reload"); // there is no page that could do it itself
    }
  }

  send(channel: string, ...args: unknown[]): void {
    this.#parts.send(channel, args);
  }

  guardNavigation(allow: (request: NavigationRequest) => boolean): void {
    this.#allowNavigation = allow;
  }

  /** The page wants to go somewhere, or to open a window. Nothing outside the application is ever loaded. */
  leave(request: NavigationRequest): void {
    this.#allowNavigation({ ...request, url: toAppUrl(request.url) });
  }

  async evaluate(expression: string): Promise<unknown> {
    return (await this.#evaluate(expression, true)).value;
  }

  async toggleDeveloperTools(): Promise<void> {
    await toggleDeveloperTools(this.#parts.browser, this.#parts.page);
  }

  /** Calls one of the functions that the bridge script offers the host; null when the page has none. */
  async callTool<Name extends keyof HostTools>(
    name: Name,
    ...args: Parameters<HostTools[Name]>
  ): Promise<Awaited<ReturnType<HostTools[Name]>> | null> {
    const call = `window.${HOST_TOOLS}?.${name}(${args.map((arg) => JSON.stringify(arg)).join()}) ?? null`;
    return (await this.evaluate(call)) as Awaited<ReturnType<HostTools[Name]>> | null;
  }

  /** The path of a file that the page holds under this number; null when it lies on no disk. */
  async pickedPath(number: unknown): Promise<string | null> {
    if (!Number.isSafeInteger(number)) return null;
    try {
      const { objectId } = await this.#evaluate(`window.${HOST_TOOLS}.pickedFile(${number})`, false);
      // The browser tells the path, and only of a file that it was given from outside.
      return (await this.command<{ path: string }>("DOM.getFileInfo", { objectId })).path || null;
    } catch {
      return null; // that is no file
    }
  }

  command<Result>(method: string, params: object = {}): Promise<Result> {
    return this.#parts.browser.send<Result>(method, params, this.#parts.page.sessionId);
  }

  #crashed(): void {
    this.#hasCrashed = true;
    this.events.emit("crashed");
  }

  async #evaluate(expression: string, returnByValue: boolean): Promise<RemoteValue> {
    const params = { expression, returnByValue, awaitPromise: true };
    const { result, exceptionDetails: failure } = await this.command<Evaluation>("Runtime.evaluate", params);
    if (failure) throw new Error(failure.exception?.description ?? failure.text);
    return result;
  }
}
