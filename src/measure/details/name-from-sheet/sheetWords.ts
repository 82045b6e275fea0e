import { currentAdapter } from "@app/state/engine-access";
import { quadCentre } from "@quorvel/core/geometry";
import type { PageIndex } from "@quorvel/core/pageCounting";
import { cleanRoomName, type RoomWord } from "./roomNames";

const MAX_WORDS = 5000;

/** The words of a page in reading order; none for a scan that wasn't read yet. */
export async function sheetWords(page: PageIndex): Promise<readonly RoomWord[]> {
  const text = await currentAdapter().engineHandles()?.text?.get(page);
  if (!text) return [];
  return text.words.slice(0, MAX_WORDS).flatMap(({ start, end, quad, line }) => {
    const word = cleanRoomName(text.text.slice(start, end));
    const { x, y } = quadCentre(quad);
    return word && Number.isFinite(x) && Number.isFinite(y) ? [{ text: word, x, y, line }] : [];
  });
}
