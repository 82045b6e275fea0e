import { readFile } from "node:fs/promises";
import { makeDrawing } from "@app/state/drawing/drawing";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { Speller } from "./speller";
import type { SpellRequest } from "./spellMessages";

const KEPT = new Map<string, string>();
/**
 * Requests of all workers in the order they were posted, by which a test sees which words were
 * really asked for.
 */
const sent: SpellRequest[] = [];
let workers: FakeWorker[] = [];

/** Runs the worker's side in place. */
class FakeWorker {
  onmessage: ((event: object) => void) | null = null;
  onerror: ((event: { message: string }) => void) | null = null;
  /**
   * Set by terminate: an answer that is still being worked out then reaches nobody, as with a real
   * worker.
   */
  isMute = false;
  readonly #speller = new Speller();
  constructor() {
    workers.push(this);
  }
  async postMessage(request: SpellRequest) {
    sent.push(request);
    // Cloned as a real worker's messages are, so the two sides can't share an object, and a
    // request that can't be cloned fails here too.
    const data = await this.#speller.answer(structuredClone(request));
    if (data && !this.isMute) this.onmessage?.({ data });
  }
  terminate() {
    this.isMute = true;
  }
}

const PACKAGES: Record<string, string> = { "en-GB": "dictionary-en-gb", "en-US": "dictionary-en" };
async function fetchDictionary(address: string) {
  // Takes the language and the file ending out of the address: en-GB.aff is read as index.aff of
  // dictionary-en-gb. Any other address fails the test.
  const [, language, ending] = /^https:\/\/plans\.example\/app\/dictionaries\/(.*)\.(.*)$/.exec(address)!;
  return new Response(await readFile(`node_modules/${PACKAGES[language!]}/index.${ending}`));
}

/** The module as a page that was just loaded has it. */
async function freshPage() {
  // Forgets the loaded modules, so that the imports below run again with empty state. They share
  // one new registry and so see each other's state.
  vi.resetModules();
  return { ...(await import("./checker")), ...(await import("./spellWords")), ...(await import("./stored")) };
}

beforeEach(() => {
  vi.stubGlobal("Worker", FakeWorker);
  vi.stubGlobal("fetch", fetchDictionary);
  vi.stubGlobal("document", { baseURI: "https://plans.example/app/index.html" });
  vi.stubGlobal("navigator", { language: "en-CA" });
  vi.stubGlobal("localStorage", {
    getItem: (key: string) => KEPT.get(key) ?? null,
    setItem: (key: string, value: string) => void KEPT.set(key, value),
  });
});
afterEach(() => {
  vi.unstubAllGlobals();
  KEPT.clear();
  sent.length = 0;
  workers = [];
});

test("words of a text", async () => {
  const { findSpellWords, distinctSpellWords } = await freshPage();
  const text = "Dürer's door D-14, A4 and 2nd: the Dürer’s 'lintel' x٣";
  const words = findSpellWords(text);
  // Letters that touch a digit make no word: A4, 2nd and the x before an Arabic digit are left
  // out, but D is kept, as a hyphen parts it from 14. Quotes around a word are not part of it,
  // while apostrophes within are.
  expect(words.map(({ word }) => word)).toEqual(["Dürer's", "door", "D", "and", "the", "Dürer’s", "lintel"]);
  expect(words.every(({ word, start, end }) => text.slice(start, end) === word)).toBe(true);
  expect(findSpellWords(text, 2)).toHaveLength(2);
  // Left out are NASA and PDF, the single letter, the 49 letters in a row and the second door.
  expect(distinctSpellWords(["NASA PDF door", `door a REINFORCED ${"x".repeat(49)}`])).toEqual(["door", "REINFORCED"]);
});

// A stored language wins if there is a dictionary for it; "fr" has none here, so the browser's
// language decides. Case doesn't matter, but "en-USA" is not taken for "en-US".
test.each([
  ["en-PH", null, "en-US"],
  ["EN-us", null, "en-US"],
  ["en-USA", null, "en-GB"],
  ["fr-FR", "fr", "en-GB"],
  ["en-US", "en-GB", "en-GB"],
])("browser %s, stored %s: %s", async (language, stored, expected) => {
  vi.stubGlobal("navigator", { language });
  if (stored) KEPT.set("quorvel.spell.lang", stored);
  expect((await freshPage()).spellLanguage()).toBe(expected);
});

test("the dictionary is fetched for the first word, and asked for each word once", async () => {
  const { checkSpelling, spellSuggestions, setSpellLanguage } = await freshPage();
  expect(workers).toHaveLength(0);
  expect(await checkSpelling(["colour", "color", "lintle", "lintle", "NASA"])).toEqual(new Set(["color", "lintle"]));
  expect(await checkSpelling(["lintle", "door"])).toEqual(new Set(["lintle"]));
  // The repeated lintle is sent once and NASA not at all. The second call sends door alone, since
  // the answer for lintle is already known.
  expect(sent.flatMap((request) => (request.op === "check" ? [request.words] : []))).toEqual([
    ["colour", "color", "lintle"],
    ["door"],
  ]);
  expect(await spellSuggestions("plasterbord")).toEqual(["plasterboard"]);
  expect((await spellSuggestions("dor")).length).toBe(5);
  setSpellLanguage("en-US");
  expect(await checkSpelling(["colour", "color"])).toEqual(new Set(["colour"]));
  expect(workers).toHaveLength(2);
  // An accent written as a combining mark and the single character for "fi" are as good as the
  // usual spelling. An accent doesn't excuse a wrong word, though.
  expect(await checkSpelling(["café", "Façade's", "cafe\u0301", "\ufb01ve", "líntle"])).toEqual(new Set(["líntle"]));
});

test("an own word is right at once, in capitals too, and after a reload", async () => {
  // What is stored may be anything: numbers, null, repeats and words with digits are dropped,
  // spaces are trimmed and the curly apostrophe is made straight, as the list read back below
  // shows.
  KEPT.set("quorvel.spell.words", JSON.stringify([7, "Ferrylane", "Ferrylane", "b2", " wall’s ", null]));
  const first = await freshPage();
  const changed = vi.fn();
  first.onSpellingChange(changed);
  expect(await first.checkSpelling(["Formwork", "formwork", "Ferrylane"])).toEqual(new Set(["Formwork", "formwork"]));
  first.addSpellWord("formwork");
  first.addSpellWord("no word");
  // Only formwork was news: "no word" has a space and is refused without telling anyone.
  expect(changed).toHaveBeenCalledTimes(1);
  expect(await first.checkSpelling(["Formwork", "formwork"])).toEqual(new Set());
  expect(JSON.parse(KEPT.get("quorvel.spell.words")!)).toEqual(["Ferrylane", "wall's", "formwork"]);
  expect(await (await freshPage()).checkSpelling(["formwork"])).toEqual(new Set());
});

test("an ignored word is right in its drawing only", async () => {
  const { checkSpelling, ignoreSpellWord, onSpellingChange } = await freshPage();
  // Imported after freshPage, so that these are the same module instances the checker uses. Those
  // from before the reset would hold another front drawing.
  const { inTurn } = await import("@app/state/drawing/turns");
  const { setFrontDrawing } = await import("@app/state/drawing/front");
  const [a, b] = ["a", "b"].map((name) => makeDrawing({ name, bytes: new Uint8Array(1), pageIds: ["p"] }));
  const show = (drawing: typeof a) => inTurn(async (turn) => setFrontDrawing(drawing!, turn));
  await show(a);
  ignoreSpellWord("lintle");
  expect(await checkSpelling(["lintle"])).toEqual(new Set());
  // Listens only once drawing a is in front and the word is ignored, so the call can only come
  // from the change to b.
  const changed = vi.fn();
  onSpellingChange(changed);
  await show(b);
  expect(changed).toHaveBeenCalled();
  expect(await checkSpelling(["lintle"])).toEqual(new Set(["lintle"]));
  await show(a);
  expect(await checkSpelling(["lintle"])).toEqual(new Set());
});

test("nobody waits for an answer that can't come", async () => {
  const { checkSpelling, setSpellLanguage } = await freshPage();
  // Not awaited, so that the language changes while the check is under way. The old worker is
  // ended and can't answer any more, so the promise has to be rejected.
  const left = checkSpelling(["door"]);
  setSpellLanguage("en-US");
  await expect(left).rejects.toThrow("another dictionary was chosen");

  await checkSpelling(["door"]);
  const lost = checkSpelling(["window"]);
  // Lets the check go on for one microtask before its worker fails.
  await Promise.resolve();
  workers.at(-1)!.onerror!({ message: "out of memory" });
  await expect(lost).rejects.toThrow("out of memory");
  expect(await checkSpelling(["windw"])).toEqual(new Set(["windw"])); // by another worker

  vi.stubGlobal("fetch", async () => new Response("", { status: 404 }));
  setSpellLanguage("en-GB");
  await expect(checkSpelling(["door"])).rejects.toThrow("could not be fetched (404)");
  // A dictionary that failed is not tried again with each check: the second one fails the same way
  // and starts no worker.
  const { length } = workers;
  await expect(checkSpelling(["door"])).rejects.toThrow("404");
  expect(workers).toHaveLength(length);
  vi.stubGlobal("fetch", fetchDictionary);
  // Choosing a language starts afresh even if it is the one already chosen, which is the way out
  // of a failed fetch.
  setSpellLanguage("en-GB");
  expect(await checkSpelling(["door"])).toEqual(new Set());
});
