/*
 * Turns an untyped value into a SignRequest, or into null. The readers for single values either
 * return what they were given in a narrower type or throw Refused through need. That error unwinds
 * from any depth to parseSignRequest, which makes null of it. Objects are written out property by
 * property on the way, so a property that no reader asks for doesn't get into the result.
 */
import type {
  SignatureAppearance,
  SignatureFontFiles,
  SignatureGraphic,
  SigningIdentity,
  SignRequest,
} from "@quorvel/core/bridge/signing";
import { isPlainObject } from "@quorvel/core/plainObject";

const MIB = 2 ** 20;
/**
 * Every bound is itself allowed. Those for strings count UTF-16 units, not bytes.
 */
const LIMITS = {
  pdfBytes: 1024 * MIB,
  idFileBytes: MIB,
  fontBytes: 4 * MIB,
  pictureBytes: 5 * MIB,
  password: 1024,
  text: 500,
  url: 2048,
  inkPoints: 50_000,
  stampLines: 8,
  stampLine: 120,
  lines: 6,
  line: 200,
} as const;

type Values = { readonly [key: string]: unknown };

/** What a check throws that failed. */
class Refused extends Error {}

/**
 * The asserts clause narrows the checked value for the lines after the call, which is why the
 * readers can return it without a cast.
 */
function need(isRight: boolean): asserts isRight {
  if (!isRight) throw new Refused();
}

/** A signing request with its types and bounds checked, built anew from them alone. Null when anything is wrong with it. */
export function parseSignRequest(value: unknown): SignRequest | null {
  try {
    need(isPlainObject(value));
    return readRequest(value);
  } catch (error) {
    // Only a failed check means a bad request. Any other error is passed on, so that a mistake in
    // the code isn't taken for one.
    if (error instanceof Refused) return null;
    throw error;
  }
}

function readRequest(value: Values): SignRequest {
  const { certify, before } = value;
  const timestampUrl = text(value.timestampUrl, LIMITS.url);
  need(timestampUrl === "" || /^https?:\/\//i.test(timestampUrl));
  // Compared strictly, so the string "1" and a missing value are refused. The comparisons also
  // narrow the type to what SignRequest takes.
  need(certify === null || certify === 1 || certify === 2 || certify === 3);
  const request: SignRequest = {
    pdf: bytes(value.pdf, LIMITS.pdfBytes),
    identity: identity(value.identity),
    field: textOrNull(value.field),
    appearance: value.appearance ? appearance(value.appearance) : null,
    reason: text(value.reason, LIMITS.text),
    location: text(value.location, LIMITS.text),
    certify,
    timestampUrl,
    validation: value.validation === true,
    auditPage: value.auditPage === true,
    documentName: textOrNull(value.documentName),
    ...(value.fonts !== undefined && { fonts: fontFiles(value.fonts) }),
  };
  // Without the encrypted mark an earlier file is dropped. With it, one that isn't a byte array is
  // left out and the request still stands.
  if (value.encrypted !== true) return request;
  return { ...request, encrypted: true, ...(before instanceof Uint8Array && { before }) };
}

/**
 * Returns the same array and no copy, so a file isn't held twice. An empty array passes.
 */
function bytes(value: unknown, most: number): Uint8Array {
  need(value instanceof Uint8Array && value.length <= most);
  return value;
}

function fontFiles(value: unknown): SignatureFontFiles {
  need(isPlainObject(value));
  return { plain: bytes(value.plain, LIMITS.fontBytes), bold: bytes(value.bold, LIMITS.fontBytes) };
}

function text(value: unknown, most: number): string {
  need(typeof value === "string" && value.length <= most);
  return value;
}

/**
 * Null has to be sent as such: undefined goes on to text and is refused there.
 */
function textOrNull(value: unknown): string | null {
  return value === null ? null : text(value, LIMITS.text);
}

/**
 * NaN and the infinities are of type "number" too, hence the second condition.
 */
function number(value: unknown): number {
  need(typeof value === "number" && Number.isFinite(value));
  return value;
}

/**
 * Checks the length alone. The callers check the items as they map them, after the bound has
 * limited how many there are.
 */
function list(value: unknown, least: number, most: number): readonly unknown[] {
  need(Array.isArray(value) && value.length >= least && value.length <= most);
  return value;
}

function colour(value: unknown): [number, number, number] {
  return list(value, 3, 3).map(number) as [number, number, number];
}

function identity(value: unknown): SigningIdentity {
  need(isPlainObject(value));
  if (value.kind === "pkcs12") {
    const file = bytes(value.bytes, LIMITS.idFileBytes);
    return { kind: "pkcs12", bytes: file, password: text(value.password, LIMITS.password) };
  }
  need(value.kind === "store");
  // Upper case is the form that thumbprintOf gives and isThumbprint expects, so the result can be
  // compared with either.
  const thumbprint = text(value.thumbprint, 40).toUpperCase();
  need(/^[0-9A-F]{40}$/.test(thumbprint));
  return { kind: "store", thumbprint };
}

function appearance(value: unknown): SignatureAppearance {
  need(isPlainObject(value));
  // Renamed here, as the name graphic would hide the function that is called below.
  const { graphic: picture, lines, seal, time, turn } = value;
  need(turn === undefined || turn === 0 || turn === 90 || turn === 180 || turn === 270);
  const page = number(value.page);
  need(Number.isInteger(page) && page >= 0);
  // A graphic may be null or absent. Lines may only be absent, since null is no list.
  const hasGraphic = picture !== undefined && picture !== null;
  // Optional properties are spread in only when there is something to say, so the result has no
  // keys that hold undefined. A seal other than true and a time that isn't finite are left out
  // without a refusal.
  return {
    page,
    rect: list(value.rect, 4, 4).map(number) as [number, number, number, number],
    ...(turn !== undefined && { turn }),
    ...(hasGraphic && { graphic: graphic(picture) }),
    ...(lines !== undefined && { lines: list(lines, 0, LIMITS.lines).map((line) => text(line, LIMITS.line)) }),
    ...(seal === true && { seal }),
    ...(typeof time === "number" && Number.isFinite(time) && { time }),
  };
}

const FRAMES = ["single", "double", "dashed", "none"] as const;

function graphic(value: unknown): SignatureGraphic {
  need(isPlainObject(value));
  switch (value.kind) {
    case "image": {
      const { mimeType } = value;
      need(mimeType === "image/png" || mimeType === "image/jpeg");
      return { kind: "image", mimeType, bytes: bytes(value.bytes, LIMITS.pictureBytes) };
    }
    case "text": {
      // Taking the entry out of FRAMES, not the value itself, gives it the type of the four known
      // names.
      const frame = FRAMES.find((known) => known === value.frame);
      need(frame !== undefined);
      const lines = list(value.lines, 1, LIMITS.stampLines).map((line) => text(line, LIMITS.stampLine));
      return { kind: "text", lines, frame, colour: colour(value.colour) };
    }
    case "ink":
      return { kind: "ink", strokes: strokes(value.strokes), width: number(value.width), colour: colour(value.colour) };
    default:
      throw new Refused();
  }
}

/**
 * All strokes share one allowance of points. After a stroke of 30,000 the next may have 20,000 at
 * most, and its length is checked before its points are read. The number of strokes has the same
 * bound, as empty ones use up nothing of the allowance.
 */
function strokes(value: unknown): { x: number; y: number }[][] {
  let points = 0;
  return list(value, 0, LIMITS.inkPoints).map((stroke) => {
    const placed = list(stroke, 0, LIMITS.inkPoints - points);
    points += placed.length;
    return placed.map((point) => {
      need(isPlainObject(point));
      return { x: number(point.x), y: number(point.y) };
    });
  });
}
