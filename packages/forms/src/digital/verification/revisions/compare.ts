import { isDictValue, isRefValue, type PdfValue } from "@quorvel/pdf/objects/syntax/pdfValue";
import { ChangeClassifier } from "./classifyChange";
import { hiddenObjects } from "./hiddenObjects";
import {
  generationsOf,
  openRevision,
  reachableObjects,
  readAllObjects,
  readsTheSame,
  sameValue,
  type TellShare,
} from "./revisionValues";
import type { ObjectChange, RevisionChanges, RevisionObjects } from "./signaturesAndChanges";

/** What was changed in a file behind its first `end` bytes. `now` is the whole file, where it is open already. */
export async function changesAfter(
  bytes: Uint8Array,
  end: number,
  now?: RevisionObjects,
  tell?: TellShare,
): Promise<RevisionChanges> {
  if (end >= bytes.length) return { changes: [], changedFields: [] };
  const signed = openRevision(bytes.subarray(0, end));
  const current = now ?? openRevision(bytes);
  await readAllObjects(signed.objects, tell);
  await readAllObjects(current.objects);
  return compareRevisions(signed, current);
}

/**
 * Lists every object that differs between a signed revision and the file as it is now, also those that a reader of the file
 * would never come to. Throws when either can't be read whole, since a part that was left out could hide a change.
 */
export function compareRevisions(signed: RevisionObjects, now: RevisionObjects): RevisionChanges {
  const classifier = new ChangeClassifier(signed, now);
  const changes: ObjectChange[] = [];
  const add = (object: number, added: boolean, change: Pick<ObjectChange, "kind" | "type"> | null) => {
    if (change) changes.push({ object, ...change, added });
  };
  const signedNumbers = generationsOf(signed);
  const currentNumbers = generationsOf(now);

  const reached = reachableObjects(now);
  for (const num of reached) {
    if (currentNumbers.has(num)) continue;
    const before = signed.objects.get(num);
    const after = now.objects.get(num);
    if (sameValue(before, signed, after, now)) continue;
    if (after === undefined) add(num, false, { kind: "content", type: "Removed object" });
    else add(num, before === undefined, classifier.classify(num, after, before));
  }

  const signedRoot = signed.objects.trailer?.entries.get("Root");
  const currentRoot = now.objects.trailer?.entries.get("Root");
  for (const [num, gen] of currentNumbers) {
    const isListed = signedNumbers.get(num) === gen;
    const isRoot = isRefValue(currentRoot) && currentRoot.num === num && currentRoot.gen === gen;
    // The document starts at its root, whichever object that is now.
    const stored = isRoot ? signed.objects.resolve(signedRoot) : isListed ? signed.objects.get(num) : undefined;
    const before = isContainer(stored, signed) ? undefined : stored;
    const after = now.objects.get(num);
    if (after === undefined) {
      const wasUnreadable = isListed && before === undefined;
      if (!wasUnreadable) add(num, before === undefined, { kind: "content", type: "Unreadable object" });
    } else if (before === undefined || !sameValue(before, signed, after, now)) {
      add(num, before === undefined, classifier.classify(num, after, before));
    }
  }

  const content = (type: string) => ({ kind: "content", type }) as const;
  if (!isRefValue(currentRoot)) add(0, false, content("Catalog"));
  const [wasLocked, isLocked] = [signed, now].map(({ objects }) => objects.trailer?.entries.get("Encrypt") ?? null);
  if (!readsTheSame(wasLocked, isLocked)) add(0, false, content("Encryption"));
  const disputed = signed.objects.disputed;
  for (const [num, place] of now.objects.disputed) {
    if (disputed.get(num) !== place) add(num, false, content("Ambiguous object"));
  }
  for (const num of hiddenObjects(signed, now, reached)) add(num, false, content("Hidden object"));

  if (!signed.objects.complete || !now.objects.complete) throw new Error("a revision could not be read whole");
  const used = withoutLeftovers(changes, now, reached);
  used.sort((a, b) => a.object - b.object);
  return { changes: used, changedFields: [...classifier.changedFields].sort() };
}

/** What a program that repairs a damaged file may look for, though nothing leads to it. */
const SOUGHT_TYPES = ["Catalog", "Pages", "Page"];

/**
 * Some programs leave new objects behind that nothing refers to. Those change nothing, unless another program could read a
 * reference to them where this one found none.
 */
function withoutLeftovers(
  changes: readonly ObjectChange[],
  { objects }: RevisionObjects,
  reached: ReadonlySet<number>,
): ObjectChange[] {
  const isLeftover = ({ object, added }: ObjectChange) => {
    const value = objects.get(object);
    if (!added || reached.has(object) || value === undefined) return false;
    return !isDictValue(value) || !SOUGHT_TYPES.includes(objects.name(value.entries.get("Type")) ?? "");
  };
  const isReadAlike = () =>
    !objects.ambiguous && objects.objectNumbers().every(({ num }) => objects.get(num) !== undefined);
  return changes.some(isLeftover) && isReadAlike() ? changes.filter((change) => !isLeftover(change)) : [...changes];
}

/** What the file only keeps its objects in. */
function isContainer(value: PdfValue | undefined, { objects }: RevisionObjects): boolean {
  if (!isDictValue(value) || !value.stream) return false;
  const type = objects.name(value.entries.get("Type"));
  return type === "XRef" || type === "ObjStm";
}
