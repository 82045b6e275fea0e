import { OPERATION } from "../operations";
import { OPERATOR_LIST_MESSAGE, type OperatorListChunk } from "../workers";

/** In numbers. The operands of most paths are that short. */
const MAX_LENGTH = 64;

/**
 * Makes the coordinates of short paths plain lists as they arrive. In a buffer of its own each takes several times as
 * much memory, and a heavy page has a million of them.
 */
export function keepPathsPlain(scope: Pick<EventTarget, "addEventListener">): void {
  scope.addEventListener("message", (event) => {
    const { data: message } = event as MessageEvent<{ action?: unknown; data?: OperatorListChunk } | null>;
    if (message?.action === OPERATOR_LIST_MESSAGE && message.data) makePathsPlain(message.data);
  });
}

function makePathsPlain({ fnArray, argsArray }: OperatorListChunk): void {
  for (const [index, code] of fnArray.entries()) {
    const operands = argsArray[index];
    if (code !== OPERATION.constructPath || !Array.isArray(operands)) continue;
    const [, path] = operands;
    if (Array.isArray(path)) path[0] = plain(path[0]);
    operands[2] = plain(operands[2]);
  }
}

/** The list is made at its full length, since one that grows takes room for many more numbers. */
function plain(numbers: unknown): unknown {
  if (!(numbers instanceof Float32Array) || numbers.length > MAX_LENGTH) return numbers;
  const list = new Array<number>(numbers.length);
  for (let i = 0; i < list.length; i++) list[i] = numbers[i];
  return list;
}
