/*
 * Checks parseSignRequest from both sides. A complete request goes in and must come out rebuilt,
 * then each row of a table spoils one property of it and must give null. The builders for ink,
 * stamps and images take a size, so that the same shape can be put right on a bound or one step
 * past it.
 */
import { expect, test } from "vitest";
import { parseSignRequest } from "./signRequest";

/**
 * Passes, but not unchanged: the thumbprint is put in upper case, the string "true" counts as
 * false for validation, and extra is dropped.
 */
const request = {
  pdf: Uint8Array.of(1),
  identity: { kind: "store", thumbprint: "ab".repeat(20) },
  field: null,
  appearance: null,
  reason: "",
  location: "",
  certify: null,
  timestampUrl: "HTTPS://tsa.test",
  validation: "true",
  auditPage: true,
  documentName: null,
  extra: 1,
};
/**
 * A time that isn't a number is left out of the result and doesn't spoil the request.
 */
const appearance = { page: 0, rect: [1, 2, 3, 4], turn: 90, time: "now", seal: true };
const colour = [0, 0, 1];
const ink = (points: number) => ({
  ...appearance,
  graphic: { kind: "ink", strokes: [Array(points).fill({ x: 1, y: 2 })], width: 1, colour },
});
const stamp = (lines: number, frame = "single") => ({
  ...appearance,
  graphic: { kind: "text", lines: Array(lines).fill("a"), frame, colour },
});
const image = (length: number, mimeType = "image/png") => ({
  ...appearance,
  graphic: { kind: "image", bytes: new Uint8Array(length), mimeType },
});

test("a request is built anew from what was checked", () => {
  const { extra, ...known } = request;
  expect(parseSignRequest(request)).toEqual({
    ...known,
    identity: { kind: "store", thumbprint: "AB".repeat(20) },
    validation: false,
  });
  const before = Uint8Array.of(2);
  // The earlier file is kept for an encrypted request only.
  expect(parseSignRequest({ ...request, encrypted: true, before })).toMatchObject({ encrypted: true, before });
  expect(parseSignRequest({ ...request, encrypted: false, before })).not.toHaveProperty("before");
  const shown = parseSignRequest({ ...request, appearance: { ...appearance, lines: Array(6).fill("a".repeat(200)) } });
  const lines = Array(6).fill("a".repeat(200));
  expect(shown?.appearance).toEqual({ page: 0, rect: [1, 2, 3, 4], turn: 90, lines, seal: true });
  // Each of these lies exactly on its bound, which still belongs to the allowed range.
  for (const whole of [ink(50_000), stamp(8), image(5_242_880)]) {
    expect(parseSignRequest({ ...request, appearance: whole })?.appearance?.graphic?.kind).toBe(whole.graphic.kind);
  }
});

// A change is spread over the good request, so it alone can be the cause of a refusal. An
// undefined field is refused because only null or a string will do.
test.each([
  { pdf: "text" },
  { identity: { kind: "store", thumbprint: "a".repeat(41) } },
  { identity: { kind: "pkcs12", bytes: new Uint8Array(2 ** 20 + 1), password: "" } },
  { identity: null },
  { field: undefined },
  { certify: 4 },
  { certify: "1" },
  { timestampUrl: "ftp://tsa.test" },
  { timestampUrl: "tsa.test" },
  { reason: "a".repeat(501) },
  { appearance: { ...appearance, page: 1.5 } },
  { appearance: { ...appearance, rect: [1, 2, 3] } },
  { appearance: { ...appearance, turn: 45 } },
  { appearance: { ...appearance, lines: Array(7).fill("") } },
  { appearance: { ...appearance, lines: null } },
  { appearance: ink(50_001) },
  { appearance: stamp(9) },
  { appearance: stamp(0) },
  { appearance: stamp(1, "dotted") },
  { appearance: image(5_242_881) },
  { appearance: image(1, "image/gif") },
])("refuses %j", (change) => {
  expect(parseSignRequest({ ...request, ...change })).toBeNull();
});
