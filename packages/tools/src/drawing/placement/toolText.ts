import type { Point, Quad } from "@quorvel/core/geometry/geometry";
import { answerOf } from "../../editing/answerOf";

/** Given at once where the page's text is loaded. */
export type Answer<T> = T | Promise<T>;

/** The text of the pages, for the tools that draw over it. */
export interface ToolText {
  /** The text between two points of a page. */
  quadsBetween(page: number, from: Point, to: Point): Answer<readonly Quad[]>;
  /** The direction in which the text of the quads is written: "rtl", or anything else. */
  directionOf?(page: number, quads: readonly Quad[]): string | null;
}

/** Hands on an answer, at once where it is there already. A question that fails has the fallback for its answer. */
export function whenAnswered<T>(ask: () => Answer<T>, fallback: T, use: (answer: T) => void): Promise<void> {
  const answer = answerOf(ask) ?? fallback;
  if (answer instanceof Promise) return answer.catch(() => fallback).then(use);
  use(answer);
  return Promise.resolve();
}
