/*
 * Answers requests through `compareHere`, listing the result's pixel buffer for handover.
 */
import { answerRequests } from "../inWorker";
import { compareHere } from "./compareRasters";

answerRequests(compareHere, ({ image }) => [image.data.buffer]);
