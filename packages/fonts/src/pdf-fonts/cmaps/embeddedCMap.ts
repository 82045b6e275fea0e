/*
 * Follows `UseCMap` from stream to stream, collecting programs from the outermost inward, then
 * parses them in reverse so that each is given the CMap it builds on. Only the last stream of a
 * chain is searched for the name of a predefined base.
 */
import type { PdfObjects } from "@quorvel/pdf/objects/reader/pdfObjects";
import { isRefValue, type PdfValue } from "@quorvel/pdf/objects/syntax/pdfValue";
import { latin1Text } from "@quorvel/pdf/objects/syntax/text";
import { readFontStream } from "../document-fonts/fontCache";
import type { CidCMap } from "./cidCMap";
import { predefinedCMap } from "./cmapFiles";
import { parseTextCMap } from "./textCMap";

const MAX_STREAMS = 5;
const MAX_HEAD_BYTES = 65_536;

/** Reads the CMap stream of a Type0 font's `Encoding`, with the CMaps that it uses. */
export function readEmbeddedCMap(objects: PdfObjects, encoding: PdfValue | undefined): CidCMap | null {
  const programs: Uint8Array[] = [];
  const visited = new Set<string>();
  let base: CidCMap | null = null;
  let current = encoding;
  while (current !== undefined && programs.length < MAX_STREAMS && !visited.has(keyOf(current))) {
    visited.add(keyOf(current));
    const dict = objects.dict(current);
    const bytes = dict?.stream ? readFontStream(objects, current) : null;
    if (!dict || !bytes) break;
    programs.push(bytes);
    const used = dict.entries.get("UseCMap");
    if (!objects.dict(used)) {
      base = namedBase(bytes);
      break;
    }
    current = used;
  }
  // A program that can't be parsed hands on its base unchanged, so the streams around it still
  // count.
  return programs.reduceRight<CidCMap | null>((used, bytes) => parseTextCMap(bytes, used) ?? used, base);
}

/**
 * Direct values share the empty key, so a chain holds at most one of them.
 */
function keyOf(value: PdfValue): string {
  return isRefValue(value) ? `${value.num}.${value.gen}` : "";
}

/** The predefined CMap that a program names before its `usecmap` operator. */
function namedBase(program: Uint8Array): CidCMap | null {
  const head = latin1Text(program.subarray(0, MAX_HEAD_BYTES));
  const name = /\/([A-Za-z\d][A-Za-z\d.-]{0,63})\s+usecmap/.exec(head)?.[1];
  const cmap = name === undefined ? null : predefinedCMap(name);
  // A base that mixes code widths is dropped, and the program is parsed without one.
  return cmap?.mixed ? null : cmap;
}
