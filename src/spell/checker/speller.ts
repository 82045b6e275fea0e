/*
 * Answers spelling requests over one nspell checker, strictly in the order they arrive. Each
 * request waits for the one before, so a check sent right after a load finds the dictionary in
 * place. An error becomes a reply with the request's id. A question that needs the checker before
 * a load has succeeded ends that way too.
 */
import { messageOf } from "@quorvel/core/messageOf";
import NSpell from "nspell";
import type { SpellAnswers, SpellQuestion, SpellReply, SpellRequest } from "./spellMessages";

const MOST_SUGGESTIONS = 5;

/** The worker's side: one dictionary, asked one question after the other. */
export class Speller {
  #checker: NSpell | null = null;
  #last: Promise<unknown> = Promise.resolve();

  /** Null for a question that it doesn't know. */
  answer(request: SpellRequest): Promise<SpellReply | null> {
    const { id } = request;
    const reply = this.#last.then(async () => {
      try {
        const answer = await this.#answerTo(request);
        // Null passes through without an id, so the worker posts nothing.
        return answer && { id, ...answer };
      } catch (error) {
        return { id, error: messageOf(error) };
      }
    });
    // The callback has turned errors into replies. If this promise rejected, later questions would
    // skip their callback and fail as well.
    this.#last = reply;
    return reply;
  }

  async #answerTo(question: SpellQuestion): Promise<SpellAnswers[keyof SpellAnswers] | null> {
    switch (question.op) {
      case "load":
        return this.#load(question.aff, question.dic, question.user);
      case "check":
        return { misses: question.words.filter((word) => !this.#isRight(word)) };
      case "suggest":
        return { suggestions: this.#loaded.suggest(question.word.normalize("NFKC")).slice(0, MOST_SUGGESTIONS) };
      case "add":
        this.#loaded.add(question.word);
        return { ok: true };
      default:
        return null;
    }
  }

  /** The dictionaries hold no accents and no ligatures: "café" is right as "cafe" is, and "\ufb01ve" as "five". */
  #isRight(word: string): boolean {
    const whole = word.normalize("NFKC");
    const plain = whole.normalize("NFD").replace(/\p{M}/gu, "");
    // The whole form goes first, since the user's own words are added with their accents.
    return this.#loaded.correct(whole) || (plain !== whole && this.#loaded.correct(plain));
  }

  async #load(aff: string, dic: string, user: readonly string[]): Promise<SpellAnswers["load"]> {
    const start = performance.now();
    const [affixes, words] = await Promise.all([fetchText(aff), fetchText(dic)]);
    const checker = new NSpell(affixes, words);
    for (const word of user) checker.add(word);
    // Set only after both files and the user's words are in, so a failed load changes nothing
    // here.
    this.#checker = checker;
    return { ok: true, ms: Math.round(performance.now() - start) };
  }

  get #loaded(): NSpell {
    if (!this.#checker) throw new Error("not loaded");
    return this.#checker;
  }
}

async function fetchText(address: string): Promise<string> {
  const reply = await fetch(address);
  // `fetch` resolves for a 404 too; without this, the error page's text would be parsed as a
  // dictionary.
  if (!reply.ok) throw new Error(`the dictionary could not be fetched (${reply.status})`);
  return reply.text();
}
