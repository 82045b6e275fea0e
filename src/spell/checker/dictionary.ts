import type { SpellAnswers, SpellQuestion, SpellReply, SpellRequest } from "./spellMessages";
import { ownWords, type SpellLanguage } from "./stored";

interface Waiting {
  readonly resolve: (reply: never) => void;
  readonly reject: (reason: Error) => void;
}

/** Goes on from one dictionary to the next, so that no reply finds the wrong request. */
let lastId = 0;

/** The dictionary of one language in a worker of its own, and what it has said of words so far. */
export class Dictionary {
  /** Whether a word is right. */
  readonly known = new Map<string, boolean>();
  /** Fails with the reason why it can't be loaded. */
  readonly ready: Promise<unknown>;
  /** Why it answers no more. */
  #end: Error | null = null;
  #isLoaded = false;
  #worker: Worker | null = null;
  readonly #waiting = new Map<number, Waiting>();

  constructor(readonly language: SpellLanguage) {
    this.ready = this.#load();
    // Whoever waits for it hears of the failure.
    this.ready.catch(() => {});
  }

  /** It worked once and then broke: another one may work again. */
  get isBroken(): boolean {
    return this.#isLoaded && this.#end !== null;
  }

  ask<Op extends SpellQuestion["op"]>(question: Extract<SpellQuestion, { op: Op }>): Promise<SpellAnswers[Op]> {
    return new Promise((resolve, reject) => {
      if (this.#end) return reject(this.#end);
      const id = ++lastId;
      this.#waiting.set(id, { resolve, reject });
      this.#worker!.postMessage({ id, ...question } as SpellRequest);
    });
  }

  /** Whoever still waits for an answer hears why there is none. */
  end(reason: string): void {
    this.#end ??= new Error(reason);
    this.#worker?.terminate();
    for (const { reject } of this.#waiting.values()) reject(this.#end);
    this.#waiting.clear();
  }

  async #load(): Promise<void> {
    this.#worker = new Worker(new URL("./spellWorker.ts", import.meta.url), { type: "module", name: "quorvel-spell" });
    this.#worker.onmessage = ({ data }: MessageEvent<SpellReply>) => this.#hear(data);
    this.#worker.onerror = ({ message }) => this.end(message || "the spelling checker did not start");
    const address = (ending: string) => new URL(`dictionaries/${this.language}.${ending}`, document.baseURI).href;
    await this.ask<"load">({ op: "load", aff: address("aff"), dic: address("dic"), user: ownWords() });
    this.#isLoaded = true;
  }

  #hear(reply: SpellReply): void {
    const waiting = this.#waiting.get(reply.id);
    this.#waiting.delete(reply.id);
    if ("error" in reply) waiting?.reject(new Error(reply.error));
    else waiting?.resolve(reply as never);
  }
}
