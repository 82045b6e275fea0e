/*
 * Checks how markups travel between people through files in a shared folder. The first tests call
 * the functions for names and text directly: they write versions, damage or repeat lines, and read
 * them again. The later ones mostly let several reviewers take turns with `pass` on one
 * `TestFolder`, then compare their sheets, which list the contents of the markups. A change may
 * need more than one turn each to get to the others and back, so many tests run several rounds
 * before they look.
 */
import { DEFAULT_LEGEND_SETTINGS, writeLegendSettings } from "@app/markuplist/legend/legendSettings";
import { rectAbout } from "@quorvel/annotations/geometry/bounds/boxKinds";
import { LEGEND_TABLE_KEY, MARKUP_DATA_KEYS, MEASURING_KEYS } from "@quorvel/annotations/model/dataKeys";
import type { Annotation } from "@quorvel/annotations/model/markupRecord";
import { createAnnotation } from "@quorvel/annotations/model/operations/createAndUpdate";
import { writeXfdfElement } from "@quorvel/annotations/xfdf/elements/writeElement";
import { BLACK } from "@quorvel/core/geometry/colour";
import { rectCentre, rectFromCoords } from "@quorvel/core/geometry/rect";
import { serializeXml } from "@quorvel/core/guardedXml";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { SideFiles } from "./SideFiles";
import { isSideCopyOf, isSideFileOf, sideFileName } from "./sideFileNames";
import { MAX_SIDE_BYTES, readSideFile, type SideFile, writeSideFile } from "./sideFileText";
import { PLAN, square, TestFolder, TestReviewer } from "./testReviewers";
import { markOf, type SharedVersion } from "./versions";

// Only `Date` is replaced, so promises and real timers go on as usual while the passes are
// awaited.
beforeEach(() => void vi.useFakeTimers({ now: Date.UTC(2030, 0, 1), toFake: ["Date"] }));
afterEach(() => void vi.useRealTimers());

/**
 * `more` comes last and replaces single fields. The payload is built before that, so another
 * `author` there leaves it written for a square of Ann Lee.
 */
function versionOf(id: string, contents: string, more: Partial<SharedVersion> = {}): SharedVersion {
  const payload = serializeXml(writeXfdfElement(square(id, contents, "Ann Lee")));
  return { id, author: "Ann Lee", modified: 5, payload, deleted: false, replaced: [], ...more };
}

test("a side file is named after its drawing and its owner", () => {
  // The ending ".pdf" goes, the colon becomes a hyphen because file names can't hold it
  // everywhere, and the person is written as a slug.
  expect(sideFileName("A:1.pdf", "Ann Lee")).toBe("A-1.ann-lee.markups.xfdf");
  const names = [
    "A.bob-2.markups.xfdf",
    "A.bob.markups (Bob's conflicted copy).xfdf",
    "A.Bob.markups.xfdf",
    "A.b.xfdf",
  ];
  // "A.Bob" fails because an owner's part has lower-case letters, digits and hyphens only, and
  // "A.b.xfdf" lacks ".markups". The second name has words between ".markups" and ".xfdf", which
  // makes it a copy.
  expect(names.map((name) => isSideFileOf("A.pdf", name))).toEqual([true, false, false, false]);
  expect(names.map((name) => isSideCopyOf("A.pdf", name))).toEqual([false, true, false, false]);
});

test("what is written is read again as it was", () => {
  const versions = [
    versionOf("a", 'Two\nlines & "<b>"', { replaced: ["x1.y"] }),
    versionOf('"b" <&>', "", { author: "Bob" }),
    { ...versionOf("c", ""), payload: "", deleted: true, modified: 7 },
  ];
  // The file stands under its owner's name, whoever made the markups.
  const written = writeSideFile("Cy", versions, "w") as { readonly text: string };
  // Two of three: the deletion is written as an `id` element without a title. The markups' own
  // author, Ann Lee, goes into the version lines instead.
  expect(written.text.match(/title="Cy"/g)).toHaveLength(2);
  const { layer, writer } = readSideFile(written.text, "cy") as SideFile;
  expect(writer).toBe("w");
  expect(layer.markups.map(markOf)).toEqual(versions.map(markOf));
  const told = ({ id, author, modified, replaced }: SharedVersion) => ({ id, author, modified, replaced });
  // The deletion is first read under the file's owner, Cy; `by` in its version line then gives Ann
  // Lee back. Without these lines everything would seem to be made by Cy.
  expect(layer.markups.map(told)).toEqual(versions.map(told));
  expect(writeSideFile("Cy", layer.markups, "w")).toEqual(written);
});

test("a damaged line costs its own markup only, and none brings more than a markup", () => {
  const { text } = writeSideFile("Ann", [versionOf("a", ""), versionOf("b", ""), versionOf("c", "")]) as {
    text: string;
  };
  const lines = text.split("\n");
  const at = lines.indexOf("<annots>");
  // The line of "a" loses its closing tag and is no longer a whole element.
  lines[at + 1] = lines[at + 1]!.replace("</square>", "");
  // A section ends only where its tag has a line to itself. The tags put behind "b" therefore
  // don't close the section, so "c" is still read as a markup, and "b" is dropped because its line
  // holds more than one element.
  lines[at + 2] += "</annots><quorvel-page-scales>[]</quorvel-page-scales><annots>";
  // This one is well-formed and has a name, but its element isn't among those of XFDF.
  lines.splice(at + 1, 0, '<quorvel-page-scales name="d">[]</quorvel-page-scales>');
  const { layer } = readSideFile(lines.join("\n"), "ann") as SideFile;
  expect(layer.markups.map(({ id }) => id)).toEqual(["c"]);
});

test.each<[string, SharedVersion[], string]>([
  [
    "too many",
    Array.from({ length: 5001 }, (_, id) => versionOf(`${id}`, "")),
    "Too many markups for one side file (5001; at most 5000).",
  ],
  ["a large one", [versionOf("a", "x".repeat(65_500))], "A markup is too large to share ("],
  ["no element", [versionOf("a", "", { payload: "text" })], "A markup is not an XFDF element."],
  ["bytes", Array.from({ length: 40 }, (_, id) => versionOf(`${id}`, "é".repeat(30_000))), "The side file would be "],
])("%s: nothing is written", (_, versions, reason) => {
  // The checks run in this order: count, element, length of a line, bytes of the whole. In the
  // last case a line has some 30,000 characters, below the 65,536 allowed, but "é" takes two
  // bytes: 40 × 30,000 × 2 = 2,400,000, above the 2,097,152 of `MAX_SIDE_BYTES`.
  expect(writeSideFile("Ann", versions)).toEqual({ ok: false, reason: expect.stringContaining(reason) });
});

test("no file takes anything along when it can't be read", async () => {
  const folder = new TestFolder();
  const [ann, bob] = [new TestReviewer("Ann", "a", folder), new TestReviewer("Bob", "b", folder)];
  ann.draw("1", "one");
  for (const one of [ann, bob]) await one.pass();
  const name = "Level 2.ann.markups.xfdf";
  const whole = folder.files.get(name)!;
  // The first text has lost its closing `</xfdf>`, the second is empty, and the third is one byte
  // over the cap.
  for (const text of [whole.slice(0, -60), "", "x".repeat(MAX_SIDE_BYTES + 1)]) {
    folder.files.set(name, text);
    ann.draw("2", "two");
    for (const one of [ann, bob]) await one.pass();
    // Bob keeps what he had, and Ann's pass doesn't write over her own file while it can't be
    // read, although she has something new to share.
    expect([bob.sheet, folder.files.get(name)]).toEqual(["one", text]);
  }
  // Opened anew without the markups, Ann's window doesn't know the file, and leaves it alone, too.
  ann.reload(false);
  await ann.pass();
  // Nor does she start a further file under a numbered name, such as "Level 2.ann-2.markups.xfdf".
  expect([...folder.files.keys()]).toEqual([PLAN, name]);
  folder.files.set(name, whole);
  await ann.pass();
  expect(ann.sheet).toBe("one");
  // A file that is gone is no deletion: Bob keeps the markup.
  folder.files.delete(name);
  await bob.pass();
  expect(bob.sheet).toBe("one");
});

test("a file that doesn't grow any more is told as damaged, and whose it is", async () => {
  const folder = new TestFolder();
  const reasonFor = async (files: SideFiles, text: string) => {
    folder.files.set("Level 2.bob-miller.markups.xfdf", text);
    return (await files.readAll({ person: "Ann Lee", id: "a" }))?.refused.map(({ reason }) => reason);
  };
  const files = new SideFiles(folder, PLAN);
  const start = '<xfdf>\n<quorvel-writer id="b" name="Bob Miller"/>\n<annots>';
  expect(await reasonFor(files, start)).toEqual(["not complete yet"]);
  // The text has grown since the last reading, so the rest may still be on its way. Only the same
  // text a second time counts as damaged.
  expect(await reasonFor(files, `${start}\n<square`)).toEqual(["not complete yet"]);
  expect(await reasonFor(files, `${start}\n<square`)).toEqual(["the file with Bob Miller's markups is damaged"]);
  // With its end in place the file is whole, even without a single markup.
  expect(await reasonFor(files, `${start}\n</annots>\n</xfdf>`)).toEqual([]);
  // An empty file, too, is judged only when it is found the same again, so the first answer isn't
  // looked at.
  await reasonFor(files, "");
  expect(await reasonFor(files, "")).toEqual(["the file with Bob Miller's markups is empty"]);
});

test("two people may review a markup at the same time", async () => {
  const folder = new TestFolder();
  const people = ["Ann", "Bob", "Cy"].map((name) => new TestReviewer(name, name, folder));
  people[0]!.draw("1", "one");
  for (const one of people) await one.pass();
  const { status, history } = MARKUP_DATA_KEYS;
  for (const [place, given] of (["accepted", "rejected"] as const).entries()) {
    // Ann's review is dated the 1st and Bob's the 2nd. Both start from the same version, as no
    // pass runs between them.
    const change = { status: given, author: people[place]!.person, date: `2030-01-0${place + 1}T00:00:00Z` };
    people[place]!.change("1", { data: { [status]: given, [history]: [change] } });
  }
  for (let round = 0; round < 3; round++) for (const one of people) await one.pass();
  for (const { sheet, drawing } of people) {
    const { author, data } = drawing.store.get("1")!;
    // The status is that of the later review, Bob's, while the markup stays Ann's and the history
    // keeps both entries.
    expect([sheet, author, data[status]]).toEqual(["one", "Ann", "rejected"]);
    expect(data[history]).toHaveLength(2);
  }
});

test("legends that count along for everybody stay one, and go where somebody puts them", async () => {
  const folder = new TestFolder();
  // The upper edge stays at 90 and each row adds 10 below, so a recount changes the box without
  // anybody having moved the legend.
  const legend = (rows: number, at: number): Annotation => ({
    ...createAnnotation("stamp", {
      name: "Markup legend",
      image: null,
      page: 0,
      box: rectFromCoords(at, 90 - 10 * rows, at + 50, 90),
      rotation: 0,
    }),
    ...{ id: "legend", author: "Ann", contents: `${rows} rows`, modifiedAt: Date.UTC(2029, 0, 1), createdAt: 0 },
    data: {
      [MEASURING_KEYS.legend]: writeLegendSettings(DEFAULT_LEGEND_SETTINGS, `${rows}`),
      [LEGEND_TABLE_KEY]: { head: ["Name"], align: ["l"], rows: [], note: `${rows}` },
    },
  });
  const people = ["Ann", "Bob", "Cy"].map(
    (name) => new TestReviewer(name, name.toLowerCase(), folder, 0, [legend(1, 0)]),
  );
  const [ann, bob] = people as [TestReviewer, TestReviewer];
  const passAll = async () => {
    for (const person of [...people, ...people]) await person.pass();
  };
  // Puts in a legend as a recount does: it isn't marked as the person's own edit, and its date
  // stays in 2029.
  const follow = (person: TestReviewer, rows: number, at = 0) =>
    person.drawing.store.put([legend(rows, at)], { origin: "remote", keepDates: true });
  await passAll();
  for (let rows = 2; rows < 6; rows++) {
    // The three never agree: they have 2, 3 and 4 rows in the first round, and 5, 6 and 7 in the
    // last. Taken for edits, these would leave copies beside each other.
    for (const [place, person] of people.entries()) follow(person, rows + place);
    await passAll();
  }
  expect(people.map(({ drawing }) => drawing.store.all().length)).toEqual([1, 1, 1]);
  // Bob's last recount had 5 + 1 = 6 rows already, so only the place is new.
  follow(bob, 6, 200);
  await passAll();
  // A precision of -1 allows a difference of less than 5.
  expect(ann.drawing.store.get("legend")?.rect.x1).toBeCloseTo(200, -1);
});

test("whoever has a room on another issue of its sheet doesn't move its label back and forth", async () => {
  const folder = new TestFolder();
  // `at` is the room's point, which the label's data keeps as well; `aside` moves the box alone.
  // The difference between the two tells a label that was moved by hand from one that follows its
  // room.
  const label = (at: readonly [number, number], aside = 0): Annotation => ({
    ...square("label", "12 m²", "Ann"),
    ...createAnnotation("freetext", {
      ...{ id: "label", author: "Ann", page: 0, rotation: 0, contents: "12 m²", kind: "plain", callout: null },
      ...{ font: { family: "Helvetica", size: 10, colour: BLACK }, align: "centre", verticalAlign: "middle" },
      box: rectAbout({ x: at[0] + aside, y: at[1] }, 40, 12),
      autoSize: "none",
    }),
    modifiedAt: Date.UTC(2029, 0, 1),
    createdAt: 0,
    data: { [MEASURING_KEYS.spaceLabel]: { space: "room", text: "12 m²", at, perimeter: false } },
  });
  const [ann, bob] = ["Ann", "Bob"].map(
    (name) => new TestReviewer(name, name.toLowerCase(), folder, 0, [label([50, 50])]),
  );
  const centreOf = ({ drawing }: TestReviewer) => rectCentre(drawing.store.get("label")!.rect).x;
  const passAll = async () => {
    for (const reviewer of [ann!, bob!, ann!, bob!]) await reviewer.pass();
  };
  const follow = async (person: TestReviewer, ...place: Parameters<typeof label>) => {
    person.drawing.store.put([label(...place)], { origin: "remote", keepDates: true });
    await passAll();
  };
  await passAll();
  await follow(bob!, [52, 50]);
  // Bob's label went along with its room, from 50 to 52, so Ann's stays where her issue has the
  // room.
  expect([ann!, bob!].map(centreOf)).toEqual([50, 52]);
  await follow(bob!, [52, 50], 30); // he moves it aside
  // 82 is 52 + 30: Ann takes the place that Bob gave it, and doesn't add his 30 to her own 50.
  expect(centreOf(ann!)).toBe(82);
});

test.each(["one", "changed"])("an answer keeps a markup, %s, that somebody else deletes meanwhile", async (text) => {
  const folder = new TestFolder();
  const [ann, bob] = [new TestReviewer("Ann", "a", folder), new TestReviewer("Bob", "b", folder)];
  ann.draw("1", "one");
  for (const one of [ann, bob]) await one.pass();
  if (text !== "one") bob.change("1", { contents: text });
  bob.drawing.store.add({ ...square("2", "answer", "Bob"), inReplyTo: "1", replyType: "reply" });
  // Ann hasn't seen the answer yet, so her deletion must not take the markup away from under it.
  ann.erase("1");
  for (let round = 0; round < 3; round++) for (const one of [ann, bob]) await one.pass();
  expect([ann.sheet, bob.sheet]).toEqual([`answer ${text}`, `answer ${text}`]);
  ann.erase("1"); // with the answer, which she has seen
  for (let round = 0; round < 2; round++) for (const one of [ann, bob]) await one.pass();
  expect([ann.sheet, bob.sheet]).toEqual(["", ""]);
});

test.each([
  ["closed without saving, which leaves the older text to go on from", false, "change", ["again shared"]],
  ["closed without saving, and the older text is deleted", false, "erase", ["shared"]],
  ["ended, and its drafts are there to go on from", true, "change", ["again"]],
  ["ended, and what its drafts brought back is deleted", true, "erase", [""]],
])("a drawing is %s before the review starts again", async (_, hasDrafts, what, sheets) => {
  // Both have this text in the drawing's file, and it is what Ann is back at when she reloads
  // without drafts.
  const inFile = [square("1", "in the file", "Ann")];
  const folder = new TestFolder();
  const [ann, bob] = ["Ann", "Bob"].map((name) => new TestReviewer(name, name, folder, 0, inFile)) as [
    TestReviewer,
    TestReviewer,
  ];
  for (const one of [ann, bob]) await one.pass();
  ann.change("1", { contents: "shared" });
  for (const one of [ann, bob]) await one.pass();
  ann.reload(hasDrafts);
  if (what === "change") ann.change("1", { contents: "again" });
  else ann.erase("1");
  for (let round = 0; round < 3; round++) for (const one of [ann, bob]) await one.pass();
  // Without drafts Ann goes on from "in the file", so her change stands beside "shared", and her
  // deletion leaves "shared" alone. With drafts she goes on from "shared" itself, which her change
  // replaces and her deletion removes.
  expect([ann.sheet, bob.sheet]).toEqual([sheets[0], sheets[0]]);
});

test("what was drawn after a drawing was closed without saving, and came back with drafts, takes no other version's place", async () => {
  const folder = new TestFolder();
  const [ann, bob] = ["Ann", "Bob"].map((name) => new TestReviewer(name, name, folder, 0, [square("1", "")])) as [
    TestReviewer,
    TestReviewer,
  ];
  const everybody = async () => {
    for (let round = 0; round < 3; round++) for (const one of [ann, bob]) await one.pass();
  };
  await everybody();
  ann.change("1", { contents: "shared" });
  await everybody();
  ann.reload(false);
  ann.change("1", { contents: "again" });
  // The drafts bring "again" back, which was made from the file's text. It must not pass for a
  // successor of "shared", or that would be lost for both.
  ann.reload(true);
  await everybody();
  expect([ann.sheet, bob.sheet]).toEqual(["again shared", "again shared"]);

  // The file has a version that stands beside the markup as a copy by now.
  ann.fileMarkups = ann.drawing.store
    .all()
    .flatMap((markup) => (markup.contents === "shared" ? [{ ...markup, id: "1" }] : []));
  ann.reload(true);
  ann.change("1", { contents: "third" });
  await everybody();
  // "third" takes the place of "again", and the copy with "shared" still stands once, although the
  // file now has the same text under the id "1".
  expect([ann.sheet, bob.sheet]).toEqual(["shared third", "shared third"]);
});

test("a markup that was deleted before the review began is gone, whatever those who were away have of it", async () => {
  const folder = new TestFolder();
  const [ann, bob] = [new TestReviewer("Ann", "a", folder), new TestReviewer("Bob", "b", folder)];
  bob.draw("1", "one", null);
  for (const one of [bob, ann]) await one.pass();
  ann.change("1", { contents: "two" });
  await ann.pass();
  // Acts as saving: the file gets the markups together with the marks of their versions. After the
  // reload Ann therefore starts from "two", which she made from Bob's "one".
  Object.assign(ann, { fileMarkups: ann.drawing.store.all(), savedMarks: ann.marksToSave });
  ann.reload(false);
  ann.erase("1");
  // Ann's second pass shows that Bob's file, which had "one", doesn't bring the markup back.
  for (const one of [ann, bob, ann]) await one.pass();
  expect([ann.sheet, bob.sheet]).toEqual(["", ""]);
});

test("a copy that the drawing's file and the folder hold under different ids stands once, and stays", async () => {
  const folder = new TestFolder();
  const bob = new TestReviewer("Bob", "b", folder);
  bob.draw("1~bob-2468", "copy");
  await bob.pass();
  // The same copy with a shorter id, as Ann's drawing has it. More rounds than an exchange needs
  // show that neither person removes it or adds a second one later.
  const inFile = { ...bob.drawing.store.get("1~bob-2468")!, id: "1~bob-2" };
  const ann = new TestReviewer("Ann", "a", folder, 0, [inFile]);
  for (let round = 0; round < 4; round++) for (const one of [ann, bob]) await one.pass();
  expect([ann.sheet, bob.sheet]).toEqual(["copy", "copy"]);
});

test("files from elsewhere name no writer, and leave out what was deleted", async () => {
  const folder = new TestFolder();
  const [ann, bob] = [new TestReviewer("Ann", "a", folder), new TestReviewer("Bob", "b", folder)];
  const name = "Level 2.cy.markups.xfdf";
  const write = (...versions: SharedVersion[]) => {
    // Without a third argument no `quorvel-writer` line is written.
    const written = writeSideFile("Cy", versions) as { readonly text: string };
    folder.files.set(name, written.text);
  };
  write(versionOf("1", "one"), versionOf("2", "two"), versionOf("3", "three"));
  for (const one of [ann, bob]) await one.pass();
  bob.change("2", { contents: "by Bob" });
  // The file now lacks "1" and "2". The first goes, as nobody has touched it, while the second
  // stays because Bob has changed it.
  write(versionOf("3", "three"));
  for (let round = 0; round < 2; round++) for (const one of [bob, ann]) await one.pass();
  expect([ann.sheet, bob.sheet]).toEqual(["by Bob three", "by Bob three"]);
  // One that holds nothing but deletions is nobody else's file either.
  write({ ...versionOf("3", ""), payload: "", deleted: true, modified: 9 });
  const text = folder.files.get(name);
  ann.draw("4", "four");
  await ann.pass();
  // The deletion is dated 9, after the 5 of "three", and so removes it. Ann's new markup must not
  // end up in Cy's file, whose text stays the same.
  expect([ann.sheet, folder.files.get(name)]).toEqual(["by Bob four", text]);
});

test("a file that holds one markup many times is read as fast as others", () => {
  const text = (
    writeSideFile("Cy", [versionOf("1", "old"), versionOf("1", "new", { modified: 6 })]) as { text: string }
  ).text;
  // Both lines are in the text, as `writeSideFile` doesn't look for repeated ids. Reading keeps
  // the one dated 6 over the one dated 5; with equal dates the first would stay.
  const { layer } = readSideFile(text, "cy") as SideFile;
  expect(layer.markups.map(({ payload }) => />new</.test(payload))).toEqual([true]);
});
