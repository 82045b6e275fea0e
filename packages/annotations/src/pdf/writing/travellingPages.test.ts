/*
 * Checks what becomes of ids, shared data and the elements beside the markups when pages join
 * another file. Each test writes into the same small plan and sends the bytes through
 * `joiningFile`, and markups are then read back as XFDF. New ids differ from run to run, so the
 * tests compare their form and how they relate, not their values.
 */
import { makeElement, makeJsonElement } from "@quorvel/core/guardedXml";
import { plainFile } from "@quorvel/pdf/security/testFiles";
import { faultsOf } from "@quorvel/pdf/testFaults";
import { expect, test } from "vitest";
import { MARKUP_DATA_KEYS } from "../../model/dataKeys";
import { createAnnotation } from "../../model/operations/createAndUpdate";
import { readXfdf } from "../../xfdf/documents";
import { readPdfAnnotations } from "../reading/readPdfAnnotations";
import { pdfWithMarkups } from "./pdfWithMarkups";
import { joiningFile, withBeside } from "./travellingPages";

/**
 * One page with two notes of another program. The second has no NM, so it gets an id when the file
 * joins, even if no id is taken.
 */
const PLAN = plainFile(
  {
    1: "<< /Type /Catalog /Pages 2 0 R >>",
    2: "<< /Type /Pages /Kids [3 0 R] /Count 1 >>",
    3: "<< /Type /Page /Parent 2 0 R /MediaBox [0 0 800 500] /Annots [4 0 R 5 0 R] >>",
    4: "<< /Type /Annot /Subtype /Text /NM (theirs) /Rect [0 0 9 9] >>",
    5: "<< /Type /Annot /Subtype /Text /Rect [0 0 9 9] >>",
  },
  "/Root 1 0 R",
);
const box = { x1: 1, y1: 1, x2: 9, y2: 9 };
const square = (id: string, more = {}) => createAnnotation("square", { id, page: 0, box, rotation: 0, ...more });

test("markups that join a drawing get ids that it never had, and go on naming each other", async () => {
  // Written in the usual form of ids, since links between markups are only replaced where they
  // have that form.
  const parent = "11111111-2222-4333-8444-555555555555";
  const reply = square("reply", { inReplyTo: parent });
  const written = await pdfWithMarkups(PLAN, [square(parent), reply], { fonts: null, heldIds: new Set<string>() });
  const taken = new Set([parent, "theirs"]);
  // This also adds the ids that the markups end up with to `taken`, which the check of `ids.every`
  // below rests on.
  const { bytes } = await joiningFile(written, taken);
  expect(faultsOf(bytes)).toBe("");
  const joined = readXfdf((await readPdfAnnotations(bytes)).xfdf!).annotations;
  const ids = joined.map(({ id }) => id);
  expect(ids.filter((id) => id === parent || id === "theirs" || id.startsWith("pdf-"))).toEqual([]);
  expect(ids.every((id) => taken.has(id))).toBe(true);
  // "reply" was free and keeps its id, but its link has to follow the parent to the new one.
  const kept = joined.find(({ id }) => id === "reply");
  expect(ids).toContain(kept?.inReplyTo);

  // By now every annotation says its id and none is taken, so nothing is written and the very same
  // array comes back.
  expect((await joiningFile(bytes, new Set())).bytes).toBe(bytes);
});

test("copies of sheets have runs and matchlines of their own, unless they take the place of the sheets", async () => {
  const { run, matchline } = MARKUP_DATA_KEYS;
  // The parts of one run share the id before the colon, and the number after it is their order.
  const data = (order: number) => ({ [run]: `run-0123abcd:${order}`, [matchline]: "j-0123abcd" });
  const parts = [square("a", { data: data(1) }), square("b", { data: data(2) })];
  const written = await pdfWithMarkups(PLAN, parts, { fonts: null, heldIds: new Set<string>() });
  const joined = async (taken: string[], replaces?: boolean) => {
    const { bytes } = await joiningFile(written, new Set(taken), { replaces });
    const markups = readXfdf((await readPdfAnnotations(bytes)).xfdf!).annotations;
    // The plan's own notes have no run and drop out here.
    return markups.flatMap(({ data: { [run]: ref, [matchline]: id } }) => (ref ? [String(ref), String(id)] : []));
  };
  const before = ["run-0123abcd:1", "j-0123abcd", "run-0123abcd:2", "j-0123abcd"];
  expect(await joined([])).toEqual(before);
  // "a" gets a new id here too, but with `replaces` the run and the matchline keep theirs.
  expect(await joined(["a"], true)).toEqual(before);
  // Only "a" is taken, yet "b" has to change its run and matchline along with it, or the two would
  // no longer belong together.
  const [first, firstJoin, second, secondJoin] = await joined(["a"]);
  expect([first, firstJoin]).toEqual([expect.stringMatching(/^run-.{8}:1$/), expect.stringMatching(/^j-.{8}$/)]);
  expect([second, secondJoin]).toEqual([first.replace(/1$/, "2"), firstJoin]);
  expect(before).not.toContain(first);
  expect(before).not.toContain(firstJoin);
});

test("a matchline that would lead nowhere stays behind", async () => {
  const marker = square("a", { data: { [MARKUP_DATA_KEYS.matchline]: "j-0123abcd" } });
  // These pages count from 1, whereas `isThere` is asked with numbers from 0: page 2 here is 1
  // there.
  const other = [makeJsonElement("quorvel-matchlines", [{ id: "j-0123abcd", from: 1, to: 2 }])];
  const written = await pdfWithMarkups(PLAN, [marker, square("b")], { fonts: null, heldIds: new Set<string>(), other });
  const idsWith = async (pages: number[]) => {
    // The plan has a single page. `isThere` alone decides which pages count as being in the
    // drawing.
    const { bytes } = await joiningFile(written, new Set(), { isThere: (page) => pages.includes(page) });
    return readXfdf((await readPdfAnnotations(bytes)).xfdf!).annotations.map(({ id }) => id.slice(0, 1));
  };
  // With both pages there the marker stays. Without the second it goes, and nothing else does.
  expect((await idsWith([0, 1])).length - (await idsWith([0])).length).toBe(1);
  expect(await idsWith([0])).toContain("b");
});

test("a part of a drawing can tell its scales for its own pages", async () => {
  const other = [makeElement("scales", [], ["2"])];
  const written = await pdfWithMarkups(PLAN, [], { fonts: null, heldIds: new Set<string>(), other });
  const changed = await withBeside(written, () => [makeElement("scales", [], ["1"])]);
  expect((await joiningFile(changed, new Set())).beside).toMatchObject([{ name: "scales", children: ["1"] }]);
  // The plan holds nothing beside its markups, so `change` isn't called and the given bytes come
  // back as they are.
  expect(await withBeside(PLAN, () => other)).toBe(PLAN);
});
