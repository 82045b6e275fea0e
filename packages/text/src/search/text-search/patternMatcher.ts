import { unlessAborted } from "@quorvel/viewer/document/unlessAborted";
import type { CompiledSearch } from "./compileSearch";
import type { TextMatch } from "./findMatches";
import type { PatternRequest } from "./patternWorker";

/** How long a pattern may take on one page, in milliseconds. */
const PATIENCE = 10_000;

/** Matches in a worker: on some texts a careless pattern goes on for ever, and the page would stand still with it. */
export class PatternMatcher {
  readonly #worker = new Worker(new URL("./patternWorker.ts", import.meta.url), { type: "module" });

  constructor(private readonly search: CompiledSearch) {}

  /** One text at a time. Nothing matches once the search is cancelled. */
  async findMatches(text: string, cancelled: AbortSignal): Promise<readonly TextMatch[]> {
    const matches = new Promise<readonly TextMatch[]>((resolve, reject) => {
      const fail = (reason: string) => reject(new Error(reason));
      AbortSignal.timeout(PATIENCE).addEventListener("abort", () => fail("That pattern takes too long to find."));
      this.#worker.onmessage = ({ data }: MessageEvent<TextMatch[]>) => resolve(data);
      this.#worker.onerror = ({ message }) => fail(`The search stopped: ${message}`);
      this.#worker.postMessage({ text, search: this.search } satisfies PatternRequest);
    });
    return (await unlessAborted(matches, cancelled)) ?? [];
  }

  end(): void {
    this.#worker.terminate();
  }
}
