import { PdfObjects } from "@quorvel/pdf/objects/reader/pdfObjects";
import { isDictValue } from "@quorvel/pdf/objects/syntax/pdfValue";
import { latin1Text } from "@quorvel/pdf/objects/syntax/text";
import { isOneFile, sameValue } from "./revisionValues";
import type { RevisionObjects } from "./signaturesAndChanges";

const HEADER_BYTES = 24;

/**
 * The objects that stand behind the signed revision though the cross-reference data passes over them: a viewer that rebuilds
 * the file would show them in place of those that are in use. `reached` are the numbers that the document uses.
 */
export function hiddenObjects(signed: RevisionObjects, now: RevisionObjects, reached: ReadonlySet<number>): number[] {
  const end = signed.bytes.length;
  if (!isOneFile(signed, now) || end >= now.bytes.length) return [];
  const isLastInUse = new Map<number, boolean>();
  const data = streamsBehind(end, now);
  const update = PdfObjects.open(now.bytes.subarray(end), { repair: true });
  let inside = 0;
  for (let at = end + update.startBehind(-1); at < now.bytes.length; at = end + update.startBehind(at - end)) {
    while (inside < data.length && data[inside]!.end <= at) inside++;
    // An attached file may hold objects of its own.
    if (inside < data.length && data[inside]!.start <= at) continue;
    const num = Number.parseInt(latin1Text(now.bytes.subarray(at, at + HEADER_BYTES)), 10);
    isLastInUse.set(num, now.objects.startBehind(at - 1) === at);
  }
  const packed = new Set(now.objects.packedNumbers());
  const isPackedAnew = (num: number) =>
    packed.has(num) && !sameValue(signed.objects.get(num), signed, now.objects.get(num), now);
  return [...isLastInUse].flatMap(([num, isInUse]) => (isInUse || !reached.has(num) || isPackedAnew(num) ? [] : [num]));
}

/** The data of the streams behind a place, in file order. */
function streamsBehind(end: number, { objects }: RevisionObjects): { start: number; end: number }[] {
  const found = objects.objectNumbers().flatMap(({ num }) => {
    const value = objects.get(num);
    return isDictValue(value) && value.stream && value.stream.start >= end ? [value.stream] : [];
  });
  return found.sort((a, b) => a.start - b.start);
}
