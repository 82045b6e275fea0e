/*
 * Passes each request to one speller and posts back whatever reply comes.
 */
import { Speller } from "./speller";
import type { SpellRequest } from "./spellMessages";

const speller = new Speller();

self.onmessage = async ({ data }: MessageEvent<SpellRequest>) => {
  const reply = await speller.answer(data);
  if (reply) self.postMessage(reply);
};
