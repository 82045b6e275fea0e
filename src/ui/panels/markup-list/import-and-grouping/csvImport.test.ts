/*
 * Tests the CSV import against a real annotation store behind a fake adapter. Each test feeds a
 * file to importCsvFile, or text to applyCsvImport, and then looks at the store, the toast and the
 * calls to ask. The setup puts the same two markups into the store and the app state, since the
 * tests read the one while the import also relies on the other.
 */
import { testRow } from "@app/markuplist/table-model/testRow";
import { EMPTY_DOC } from "@app/state/app-store/appState";
import { appStore } from "@app/state/app-store/appStore";
import { setCurrentAdapter } from "@app/state/engine-access/adapterAccess";
import { fakeAdapter } from "@app/state/engine-access/fakeAdapter";
import type { MarkupAdapter } from "@app/state/engine-access/markupAdapter";
import { currentColumnDefs, setColumnDefs } from "@app/state/panel-stores/columnDefs";
import { columnValuesKey } from "@quorvel/annotations/model/dataKeys";
import { createAnnotation } from "@quorvel/annotations/model/operations/createAndUpdate";
import { AnnotationStore } from "@quorvel/annotations/model/store/annotationStore";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { applyCsvImport, type CsvQuestion, importCsvFile } from "./csvImport";

let store: AnnotationStore;
/**
 * Made anew before each test, so a test may replace its methods without affecting the next.
 */
let adapter: MarkupAdapter;
const ask = vi.fn<(question: CsvQuestion) => void>();

beforeEach(() => {
  store = new AnnotationStore();
  const box = { x1: 0, y1: 0, x2: 9, y2: 9 };
  // These have no subject, so an untouched markup reads as "" in the checks below, although the
  // table rows say "Door" and "Wall".
  store.add(["a", "b"].map((id) => createAnnotation("square", { id, page: 0, box, rotation: 0 })));
  adapter = fakeAdapter({
    annotationStore: () => store,
    updateMarkups: ([id], { subject, contents }) => void store.update(id!, { subject, contents }),
    // Makes at most 5000 notes per call and returns their ids, so a longer list needs more than
    // one call.
    addCsvNotes58: (notes) => notes.slice(0, 5000).map(({ slot }) => `n${slot}`),
  });
  setCurrentAdapter(adapter);
  // The CSV heading "Rate" must find this column, and its values are stored under the id "rate".
  setColumnDefs({ ...currentColumnDefs(), columns: [{ id: "rate", name: "Rate", type: "number" }] });
  const pages = [{ number: 1, width: 100, height: 100, label: "1" }];
  appStore.set({
    doc: { ...EMPTY_DOC, phase: "ready", pages },
    markups: [testRow("a", { subject: "Door" }), testRow("b", { subject: "Wall" })],
  });
});
afterEach(() => {
  appStore.reset();
  vi.clearAllMocks();
  setColumnDefs({ columns: [], constants: [], filters: [] });
});

const file = (csv: string | Uint8Array<ArrayBuffer>) => new File([csv], "list.csv");
const toast = () => [appStore.get().toast?.kind, appStore.get().toast?.text];
/**
 * Reads the store and not the table rows, so it shows what was really written.
 */
const subjects = () => store.all().map(({ subject }) => subject ?? "");

test("an edited list changes its markups, in one change", async () => {
  const changes = vi.fn();
  store.events.on("change", changes);
  // Semicolons and Windows line ends are read as well. The subject of b is the one its row already
  // has, so its rate is what changes.
  await importCsvFile(file("Id;Subject;Rate\r\na;Gate;2\r\nb;Wall;7"), ask);
  expect(toast()).toEqual(["info", "Updated 2 markups from the CSV."]);
  expect([subjects()[0], store.get("b")!.data[columnValuesKey]]).toEqual(["Gate", { rate: 7 }]);
  // One change event for two markups and two kinds of edit, and no question, because both ids are
  // known.
  expect([changes.mock.calls.length, ask.mock.calls.length]).toEqual([1, 0]);
});

test("new rows are asked about first, and only the notes that were made are counted", async () => {
  // One row more than the fake adapter makes in a call.
  const rows = Array.from({ length: 5001 }, (_, row) => `x${row},1,New`);
  const csv = ["Id,Page,Subject", "a,1,Gate", ...rows].join("\n");
  await importCsvFile(file(csv), ask);
  // While the question is open, even the row that matches a markup has not been applied.
  expect([ask.mock.lastCall![0].plan.newRows.length, subjects()[0]]).toEqual([5001, ""]);
  applyCsvImport(csv, true);
  expect(toast()[1]).toBe("Updated 1 markup from the CSV. Added 5001 markups as sticky notes.");
  // Two rows are sent but one id comes back, so the message must count the ids and not the rows.
  adapter.addCsvNotes58 = () => ["n0"];
  applyCsvImport("Id,Page,Subject\nx,1,New\ny,1,New", true);
  expect(toast()[1]).toBe("Added 1 markup from the CSV as a sticky note.");
});

test("markups that are still being read aren't taken for new ones", async () => {
  const { markups } = appStore.get();
  appStore.set({ markups: markups.slice(0, 1) });
  // Markup b appears only once the background work has settled. An import that did not wait for it
  // would ask about b as a new row.
  adapter.settleBackgroundWork = async () => appStore.set({ markups });
  await importCsvFile(file("Id,Page,Subject\nb,1,Fence"), ask);
  expect([subjects(), ask.mock.calls.length]).toEqual([["", "Fence"], 0]);
});

test("when something fails, nothing has changed, and the failure is told", async () => {
  vi.spyOn(console, "error").mockReturnValue();
  const update = adapter.updateMarkups;
  // Lets a through and fails at b, so an update already made to a has to be taken back for both
  // subjects to be empty.
  adapter.updateMarkups = (ids, edit) => {
    if (ids[0] === "b") throw new Error("no room");
    update(ids, edit);
  };
  await importCsvFile(file("Id,Subject\na,Gate\nb,Fence"));
  expect([subjects(), toast()]).toEqual([
    ["", ""],
    ["error", "Importing the CSV failed: no room"],
  ]);
});

// The size case is one byte over 20 MiB, and its content is all zeros, so the reason given must
// come from the size.
test.each([
  [
    "no list",
    "Subject\nGate",
    "This CSV has no Id column. Export the markups first, edit that file, and import it back.",
  ],
  ["a huge one", new Uint8Array(20 * 1024 * 1024 + 1), "That file is too large to be a markups CSV."],
])("refuses %s", async (_, csv, reason) => {
  await importCsvFile(file(csv), ask);
  expect([toast(), subjects()[0]]).toEqual([["error", reason], ""]);
});

// The byte 0xe9 is é in Windows-1252 but is not valid UTF-8 at the end of a text. The UTF-16 case
// starts with the little-endian mark ff fe, then gives each letter as its low byte and a zero,
// with tabs between the cells.
test.each([
  ["the old characters of Windows", [...new TextEncoder().encode("Id,Subject\na,Caf"), 0xe9]],
  ["UTF-16", [0xff, 0xfe, ...[..."Id\tSubject\na\tCaf\u00e9"].flatMap((letter) => [letter.charCodeAt(0), 0])]],
])("reads %s", async (_, bytes) => {
  await importCsvFile(file(new Uint8Array(bytes)));
  expect(subjects()[0]).toBe("Caf\u00e9");
});
