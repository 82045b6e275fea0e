/*
 * Brings a .btx tool set into the chest. importBtxFile shrinks large pictures, reads the file once
 * to load missing fonts and to see whether its name is taken, then either imports it or leaves it
 * as a conflict in chestStore. resolveImportConflict picks that up with the person's choice.
 * importIntoChest reads the bytes again in either case, so names, ids and limits are judged by the
 * chest as it is at that moment.
 */
import type { ToolSet } from "@app/adapter/tools/toolSets";
import { newSavedToolId, type SavedTool } from "@app/model/saved-tools/savedTool";
import { MAX_SAVED_TOOLS } from "@app/model/saved-tools/toolSetFile";
import { countText } from "@app/model/wording";
import { appStore } from "@app/state/app-store/appStore";
import { showToast } from "@app/state/app-store/toasts";
import { messageOf } from "@quorvel/core/messageOf";
import { readBtx } from "../btx/file/readBtx";
import { btxSetToChestSet } from "../btx/toolConversion";
import { asChestStep } from "../model/chestHistory";
import {
  type ChestFile,
  chestLists,
  chestSets,
  chestStore,
  freeToolName,
  fromChestDocument,
  isSameSetName,
  MAX_SETS,
  setChestLists,
} from "../model/toolChest";
import { makeRasterBudget, withRasterBudget } from "../raster/content/budget";
import { loadStandardFonts, missingStandardFonts, resetStandardFontSource } from "../raster/fonts/standardFonts";
import { endSavedTool } from "../using-tools/takingTools";
import { leftOutNote } from "./leftOut";
import { shrinkPictures } from "./shrinkToolPictures";

const MAX_FILE = 104_857_600;
const MAX_TITLE = 54;

/** What happens when a set of the same name is here: it is replaced, or both stay. */
export type ImportMode = "keep-both" | "replace";

/**
 * A file's set in the chest's own form, with nothing stored yet.
 */
export interface ImportedToolSet {
  readonly set: ToolSet;
  readonly tools: readonly SavedTool[];
  readonly skipped: readonly string[];
  /** The set here that has the file's title. */
  readonly taken: ToolSet | null;
}

/** Takes a tool set of another program into the chest, or has the panel ask what becomes of the one with its name. */
export async function importBtxFile(file: File): Promise<void> {
  // Checked before the bytes are read into memory.
  if (file.size > MAX_FILE) {
    showToast(`"${file.name}" is larger than 100 MB, so it was not imported.`, "error");
    return;
  }
  await attempt(async () => {
    const bytes = new Uint8Array(await file.arrayBuffer());
    const content = { bytes, pictures: await shrinkPictures(bytes) };
    const { taken } = await readWithFonts(content);
    // Keeps the file's bytes and smaller pictures, not the set that was read, until the person has
    // chosen.
    if (taken) chestStore.set({ conflict: { name: taken.name, file: content } });
    else importIntoChest(content, "keep-both");
  });
}

export async function resolveImportConflict(choice: ImportMode | "cancel"): Promise<void> {
  const { conflict } = chestStore.get();
  // Cleared before the work starts, so a second answer finds no conflict and does nothing.
  chestStore.set({ conflict: null });
  if (conflict && choice !== "cancel") await attempt(async () => importIntoChest(conflict.file, choice));
}

async function attempt(work: () => Promise<void>): Promise<void> {
  try {
    await work();
  } catch (error) {
    showToast(`Tool set not imported: ${messageOf(error)}`, "error");
  }
}

/** Only reading tells which fonts the pictures of its tools are written in. */
async function readWithFonts(file: ChestFile): Promise<ImportedToolSet> {
  // The order matters: the reset comes first, the reading notes which fonts it lacked, and only
  // then can they be asked for. A second reading is needed just when more fonts were loaded.
  resetStandardFontSource();
  const read = readImportedToolSet(file, "replace");
  const missing = missingStandardFonts();
  const hasMore = missing.length > 0 && (await loadStandardFonts(missing, fetch));
  return hasMore ? readImportedToolSet(file, "replace") : read;
}

function readImportedToolSet({ bytes, pictures }: ChestFile, mode: ImportMode): ImportedToolSet {
  // Only the first set in the file is taken.
  const [read] = readBtx(bytes, { maxFileBytes: MAX_FILE });
  if (!read) throw new Error("The file holds no tool set.");
  const items = read.items.map((item, place) => ({
    ...item,
    resources: item.resources.map((resource, index) => {
      // The same key that shrinkPictures writes: "2:0" is the first resource of the third tool.
      const smaller = pictures.get(`${place}:${index}`);
      return smaller ? { ...resource, data: smaller } : resource;
    }),
  }));
  const { set, skipped } = withRasterBudget(makeRasterBudget(), () => btxSetToChestSet({ ...read, items }));
  const sets = chestSets();
  // Cutting at 54 characters can leave a space at the end, hence the second trim. A blank title
  // becomes "Imported tools".
  const title = set.title.trim().slice(0, MAX_TITLE).trimEnd() || "Imported tools";
  const taken = sets.find(({ name }) => isSameSetName(name, title)) ?? null;
  // A replacing set takes the spelling of the name already here, because tools are tied to their
  // set by name.
  const name =
    taken && mode === "replace"
      ? taken.name
      : freeToolName(
          title,
          sets.map((other) => other.name),
          MAX_TITLE,
        );
  const cleaned = fromChestDocument({ schema: 2, sets: [{ ...set, title: name }] });
  if (!cleaned.ok) throw new Error(cleaned.reason);
  const imported = cleaned.sets[0] ?? { name, collapsed: false };
  // A set that was exported from here brings back the id of the one that is still here.
  const isIdTaken = sets.some((other) => other.id === imported.id && other.name !== name);
  // The set being replaced may share its id with the new one, as it goes away; with any other set
  // the new one gets a fresh id.
  return { set: isIdTaken ? { ...imported, id: newSavedToolId() } : imported, tools: cleaned.tools, skipped, taken };
}

/**
 * Throws when a limit is reached or the file can't be used, so callers wrap it in attempt.
 */
export function importIntoChest(file: ChestFile, mode: ImportMode): void {
  const { set, tools, skipped, taken } = readImportedToolSet(file, mode);
  const before = chestLists();
  const replaced = mode === "replace" ? taken : null;
  // Replacing adds no set, so it works in a full chest, too.
  if (!replaced && before.sets.length >= MAX_SETS) throw new Error(`At most ${MAX_SETS} tool sets`);
  // Tools of the replaced set are taken off before counting: 20 tools in place of 30 need no extra
  // room.
  const kept = replaced ? before.tools.filter((tool) => tool.set !== replaced.name) : before.tools;
  if (kept.length + tools.length > MAX_SAVED_TOOLS) {
    throw new Error(`At most ${MAX_SAVED_TOOLS} tools can be kept. Delete some first.`);
  }
  const { activeSavedTool } = appStore.get();
  const isStored = asChestStep("Import .btx", () =>
    setChestLists({
      sets: replaced
        ? before.sets.map((old) => (old.name === replaced.name ? { ...set, collapsed: old.collapsed } : old))
        : [...before.sets, set],
      tools: [...kept, ...tools],
    }),
  );
  // Ends the use of a tool that went away with its set. With "keep-both" no tool leaves, so this
  // can't apply.
  if (before.tools.some(({ id }) => id === activeSavedTool) && !kept.some(({ id }) => id === activeSavedTool)) {
    endSavedTool();
  }
  if (!isStored) return;
  const done = replaced
    ? `Replaced ${countText(tools.length, "tool")} in`
    : `Imported ${countText(tools.length, "tool")} into`;
  // A set that arrives without tools is reported as an error, although it was stored.
  showToast(`${done} "${set.name}".${leftOutNote(skipped)}`, tools.length > 0 ? "info" : "error");
}
