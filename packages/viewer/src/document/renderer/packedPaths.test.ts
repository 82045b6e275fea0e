/*
 * Sends a drawing list through `packPaths`, a transfer like that between threads, and
 * `PathUnpacker`, and expects the operands that went in. The list mixes short paths, an empty one,
 * one too long to pack, and other operations. It arrives in two pieces, so the unpacker has to
 * keep its place from one call to the next.
 */
import { expect, test } from "vitest";
import { OPERATION, PATH_PAINTING } from "./operations";
import { PathUnpacker, packPaths } from "./packedPaths";

const { constructPath, transform, save } = OPERATION;

const path = (painting: number, ...steps: number[]) => [
  painting,
  [Float32Array.from(steps)],
  Float32Array.of(1, 2, 3, 4),
];

test("paths reach the worker as they were, in pieces and among other operations", () => {
  // Over the 10,000 steps that may be packed, so it keeps its own operands and both of its
  // buffers.
  const long = path(PATH_PAINTING.fill, ...new Array(12_000).fill(0.5));
  const matrix = [Float32Array.of(1, 0, 0, 1, 5, 5)];
  const fnArray = [save, constructPath, constructPath, transform, constructPath, constructPath, constructPath];
  const argsArray: unknown[] = [
    null,
    path(PATH_PAINTING.stroke, 0, 1.5, 2, 1, 3, 4),
    [PATH_PAINTING.stroke, [null], null],
    matrix,
    path(PATH_PAINTING.fill, 4),
    long,
    path(PATH_PAINTING.fillEvenOdd, 0, 7, 8),
  ];
  // Copied first, because packing replaces operands in place and the transfer detaches the
  // buffers.
  const expected = structuredClone(argsArray);
  const buffers = argsArray.flatMap((operands) => (operands as unknown[] | null)?.flat() ?? []);
  const transfers = buffers.flatMap((value) => (value instanceof Float32Array ? value.buffer : []));

  const moved = packPaths({ fnArray, argsArray }, transfers);
  expect(moved).toHaveLength(4); // that of all short paths, two of the long one, and the matrix
  const sent = structuredClone({ fnArray, argsArray }, { transfer: moved });
  const unpacker = new PathUnpacker();
  // The second piece brings no packed numbers: its first short path is read from place 12, after
  // the 2 + 6 + 4 numbers of the path in the first piece.
  const received = [sent.argsArray.slice(0, 3), sent.argsArray.slice(3)];
  unpacker.unpack({ fnArray: fnArray.slice(0, 3), argsArray: received[0] });
  unpacker.unpack({ fnArray: fnArray.slice(3), argsArray: received[1] });
  // As the renderer takes them: spread, and the steps from the first place of the second.
  const taken = received.flat().map((operands) => {
    if (operands === null) return null;
    const [first, steps, box] = operands as [unknown, ArrayLike<unknown> | undefined, ArrayLike<number> | null];
    return steps ? [first, [steps[0]], box && Float32Array.from(box)] : [first];
  });
  expect(taken).toEqual(expected);
});
