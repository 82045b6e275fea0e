import type { DeleteOp, PutOp, SessionOp } from "../protocol/sessionMessages";
import type { SessionMarkup } from "../protocol/sessionRecords";

export type MarkupOp = PutOp | DeleteOp;

/** A change that the server hasn't answered yet. Without a connection it is sent later. */
export interface UnansweredChange {
  /** The name of the request. However often it is sent, it keeps that. */
  readonly rid: string;
  readonly op: SessionOp;
  /** What became of the markup since. It waits for the answer; of several changes only the newest does. */
  readonly next: MarkupOp | null;
  /** The markup came with the file, as everybody has it: nobody need know when the session doesn't take it. */
  readonly isOffer: boolean;
  /** The server's copy that it was made on. Unknown for those that an earlier version of this page kept. */
  readonly base?: SessionMarkup | undefined;
}

/** What is kept of one for another visit. */
export interface KeptChange extends Pick<UnansweredChange, "rid" | "op" | "next" | "base"> {
  /** Nobody else gets the markup before it is shown here. */
  readonly isHidden?: boolean | undefined;
}
