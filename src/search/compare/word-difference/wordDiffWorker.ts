import type { PageText } from "@quorvel/text/page-text/building";
import { answerRequests } from "../inWorker";
import { wordDiff } from "./wordDiff";

export interface WordDiffRequest {
  readonly before: PageText | null;
  readonly after: PageText | null;
  readonly maxSteps: number;
}

answerRequests(({ before, after, maxSteps }: WordDiffRequest) => wordDiff(before, after, { maxSteps }));
