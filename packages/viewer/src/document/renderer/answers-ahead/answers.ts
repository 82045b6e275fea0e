import type { PathTexts } from "./pathTexts";

/**
 * What the renderer's parsing worker would tell the page of a drawing's first sheet. The host finds it out while the browser
 * still starts (`askAhead`), and the page gets it in place of the worker's own answers (`answerAhead`).
 */
export interface AnswersAhead {
  /** What the worker tells by itself when it has opened the file. */
  readonly opened: WorkerMessage;
  /** By `questionKey`. */
  readonly replies: Readonly<Record<string, unknown>>;
  readonly fonts: readonly WorkerMessage[];
  /** The drawing list, piece by piece. */
  readonly list: readonly WorkerMessage[];
  readonly paths: PathTexts;
}

export type SheetAnswers = Pick<AnswersAhead, "fonts" | "list" | "paths">;

/** What the page and the parsing worker send each other, as far as it matters here. */
export interface WorkerMessage {
  readonly action?: string;
  readonly data?: unknown;
  /** Of the two sides. */
  readonly sourceName?: string;
  readonly targetName?: string;
  /** Set in a question, and in the reply to it. */
  readonly callbackId?: number;
  /** Set in a reply: one of `REPLY`. */
  readonly callback?: number;
  /** Of a list that is sent piece by piece. */
  readonly streamId?: number;
  /** One of `STREAM`. */
  readonly stream?: number;
  readonly success?: boolean;
  readonly desiredSize?: number;
}

/** In the renderer's codes. */
export const REPLY = { data: 1 } as const;
export const STREAM = { end: 3, piece: 4, started: 8 } as const;

/** What the first picture of a page is asked for: for the screen (2), without annotations (64). */
export const PICTURE_INTENT = 2 + 64;

export function questionKey(action: string, data: unknown): string {
  return `${action} ${JSON.stringify(data)}`;
}
