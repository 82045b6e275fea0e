/*
 * Turns the chest set with the given name into a .btx file and hands it over as a download;
 * failures end in a message.
 */
import { keepFile } from "@app/drawings/exporting/downloads";
import { showToast } from "@app/state/app-store/toasts";
import { messageOf } from "@quorvel/core/messageOf";
import { writeBtx } from "../btx/file/writeBtx";
import { chestSetToBtxSet } from "../btx/toolConversion";
import { chestLists, toChestDocument } from "../model/toolChest";
import { leftOutNote } from "./leftOut";

/** Downloads a tool set for another program. */
export async function exportSetAsBtx(name: string): Promise<void> {
  try {
    const set = toChestDocument(chestLists()).sets.find(({ title }) => title === name);
    if (!set) return;
    const converted = chestSetToBtxSet(set);
    // Each run of other characters becomes one "_": "Doors/Windows" gives "Doors_Windows". A name
    // of spaces alone gives "tools".
    const fileName = name.replace(/[^\p{L}\p{N}_ .()-]+/gu, "_").trim() || "tools";
    const isGiven = await keepFile(writeBtx(converted.set), `${fileName}.btx`, "application/xml", null);
    // Stays silent when keepFile reports that no file was given.
    if (isGiven) showToast(`Exported "${name}" as .btx.${leftOutNote(converted.skipped)}`);
  } catch (error) {
    showToast(`Tool set not exported: ${messageOf(error)}`, "error");
  }
}
