/*
 * Runs the word comparison inside the worker: answerRequests handles the messages, and the handler
 * passes the fields of a request on to wordDiff.
 */
import type { Matrix } from "@quorvel/core/geometry/geometry";
import type { PageText } from "@quorvel/text/page-text/building/pageText";
import { answerRequests } from "../inWorker";
import { wordDiff } from "./wordDiff";

export interface WordDiffRequest {
  readonly before: PageText | null;
  readonly after: PageText | null;
  readonly toRevised: Matrix;
  readonly maxSteps: number;
}

answerRequests(({ before, after, toRevised, maxSteps }: WordDiffRequest) =>
  wordDiff(before, after, { toRevised, maxSteps }),
);
