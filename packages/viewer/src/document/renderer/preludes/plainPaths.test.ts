/*
 * Sends messages through a plain event target and checks that the operands of short paths are
 * replaced in place, in the very arrays that were sent.
 */
import { expect, test } from "vitest";
import { OPERATION } from "../operations";
import { OPERATOR_LIST_MESSAGE } from "../workers";
import { keepPathsPlain } from "./plainPaths";

test("short paths arrive as plain lists, and all else as it was sent", () => {
  const scope = new EventTarget();
  keepPathsPlain(scope);
  // Longer than the limit of 64 numbers, so it has to stay a typed array.
  const long = new Float32Array(100);
  const matrix = new Float32Array(6);
  const argsArray = [
    [20, [Float32Array.of(0, 1.5, 2)], Float32Array.of(1, 2, 3, 4)],
    [20, [long], null],
    [20, [null], null],
    [matrix],
    null,
  ];
  const { constructPath, transform, save } = OPERATION;
  const data = { pageProxyId: 1, fnArray: [constructPath, constructPath, constructPath, transform, save], argsArray };
  // The first two messages have to be passed over.
  for (const message of [null, { action: "configure" }, { action: OPERATOR_LIST_MESSAGE, data }]) {
    scope.dispatchEvent(new MessageEvent("message", { data: message }));
  }
  expect(argsArray).toEqual([
    [20, [[0, 1.5, 2]], [1, 2, 3, 4]],
    [20, [long], null],
    [20, [null], null],
    [matrix],
    null,
  ]);
});
