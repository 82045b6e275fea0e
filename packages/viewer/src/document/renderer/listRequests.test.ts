import { beforeEach, expect, test, vi } from "vitest";
import { type ListMessage, ListRequests } from "./listRequests";
import { OPERATION, PATH_PAINTING } from "./operations";

let posted: string[];
let told: string[];
let requests: ListRequests;

const nameOf = ({ action, stream, streamId }: ListMessage) => `${action ?? stream} ${streamId}`;

beforeEach(() => {
  vi.useFakeTimers();
  posted = [];
  told = [];
  requests = new ListRequests(
    (message) => posted.push(nameOf(message)),
    (message) => requests.hear(message) && told.push(nameOf(message)),
  );
  return () => vi.useRealTimers();
});

const [CANCEL, PIECE, PULL] = [1, 4, 6];

/** Lets the worker hear a message of the page. */
function hear(streamId: number, message: ListMessage): void {
  const whole = { sourceName: "page", targetName: "worker", streamId, ...message };
  if (requests.hear(whole)) told.push(nameOf(whole));
}

function sendPiece(streamId: number, lastChunk = false): void {
  const chunk = { fnArray: [], argsArray: [], lastChunk };
  requests.send({ sourceName: "worker", targetName: "page", streamId, stream: PIECE, chunk });
}

test("a list that was cancelled before its turn isn't begun, and the page hears so", () => {
  hear(1, { action: "GetOperatorList" });
  hear(2, { action: "GetOperatorList" });
  hear(3, { action: "GetTextContent" });
  hear(1, { stream: CANCEL });
  vi.runAllTimers();
  expect(told).toEqual(["GetTextContent 3", "GetOperatorList 2"]);
  expect(posted).toEqual(["8 1", "2 1"]);
});

test("a cancellation reaches the renderer when it waits for the page, where it takes effect", () => {
  hear(1, { action: "GetOperatorList" });
  vi.runAllTimers();
  hear(1, { stream: PULL });
  hear(1, { stream: CANCEL });
  vi.runAllTimers();
  expect(told).toEqual(["GetOperatorList 1", "6 1"]);
  sendPiece(1);
  vi.runAllTimers();
  expect([told.at(-1), posted]).toEqual(["1 1", []]);

  hear(2, { action: "GetOperatorList" });
  vi.runAllTimers();
  sendPiece(2);
  hear(2, { stream: CANCEL });
  expect([told.at(-1), posted]).toEqual(["1 2", ["4 2"]]);
});

test("only the lists that are asked for so are packed", () => {
  const path = () => [PATH_PAINTING.stroke, [Float32Array.of(4)], Float32Array.of(1, 2, 3, 4)];
  hear(1, { action: "QuorvelPackPaths", data: { on: true } });
  hear(1, { action: "GetOperatorList" });
  hear(1, { action: "QuorvelPackPaths", data: { on: false } });
  hear(2, { action: "GetOperatorList" });
  vi.runAllTimers();
  const isPacked = [1, 2].map((streamId) => {
    const chunk = { fnArray: [OPERATION.constructPath], argsArray: [path()] };
    requests.send({ targetName: "page", sourceName: "worker", streamId, stream: PIECE, chunk }, []);
    return chunk.argsArray[0] instanceof Float32Array;
  });
  expect(isPacked).toEqual([true, false]);
});
