import { BrowserDatabase } from "@app/state/browserDatabase";
import { messageOf } from "@quorvel/core/messageOf";
import { type ReadCopy, readCopies } from "./readCopies";

export interface CopyRequest {
  /** Of the database, which is there. */
  readonly name: string;
  readonly id: string | null;
}

export type CopyReply = readonly ReadCopy[] | { readonly error: string };

self.onmessage = async ({ data: { name, id } }: MessageEvent<CopyRequest>) => {
  const answer = (reply: CopyReply, transfer: Transferable[] = []) => self.postMessage(reply, { transfer });
  try {
    // The browser may just have deleted it. Made anew here it would lack its stores, and take no drafts any more.
    const database = new BrowserDatabase(name, ({ transaction }) => transaction!.abort());
    const copies = await readCopies(database, id);
    answer(
      copies,
      copies.map(({ bytes }) => bytes.buffer),
    );
  } catch (error) {
    answer({ error: messageOf(error) });
  }
};
