import type { SpellRequest } from "./messages";
import { Speller } from "./speller";

const speller = new Speller();

self.onmessage = async ({ data }: MessageEvent<SpellRequest>) => {
  const reply = await speller.answer(data);
  if (reply) self.postMessage(reply);
};
