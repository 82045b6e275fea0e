/*
 * Answers with compareTextsHere, which smaller texts run without a worker.
 */
import { answerRequests } from "./inWorker";
import { compareTextsHere } from "./textDifference";

answerRequests(compareTextsHere);
