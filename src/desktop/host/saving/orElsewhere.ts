import type { SaveWriter } from "@app/drawings/save-state/runSave";
import { askInDialog } from "@app/state/dialogQuestion";
import type { SavePicture } from "@app/state/drawing/savePicture";
import { writeXfdf } from "@quorvel/annotations/xfdf/documents";
import type { QuorvelDesktop } from "@quorvel/core/bridge/quorvelDesktop";
import { messageOf } from "@quorvel/core/messageOf";
import { writeAsNewFile } from "./writeToDisk";

/**
 * No save ends with the work having nowhere to go: where the drawing's own file can't be written, the person may save
 * another one, and where no file can be made of the drawing, its markups alone. Those stay unsaved in the drawing.
 */
export function orElsewhere(desktop: QuorvelDesktop, write: SaveWriter): SaveWriter {
  return async (picture, announce) => {
    const inPlace = await outcomeOf(write(picture, announce));
    if (!inPlace || inPlace.ok) return inPlace;
    let { error } = inPlace;
    if (!inPlace.isUnmakeable) {
      const title = `Save ${picture.drawing.name} as another file?`; // it may be one of a set that is saved
      if (!(await askInDialog({ title, text: error, action: "Save as" }))) return inPlace;
      const elsewhere = await outcomeOf(writeAsNewFile(desktop)(picture, announce));
      if (!elsewhere) return inPlace; // a share that failed may have written all the same
      if (elsewhere.ok) return elsewhere;
      error = elsewhere.error;
    }
    const mayKeepMarkups = await askInDialog({ title: "Save its markups alone?", text: error, action: "Save markups" });
    if (mayKeepMarkups) await saveMarkups(desktop, picture);
    return { ok: false, error };
  };
}

/** A file that can't even be built fails with an error, not with an answer. */
async function outcomeOf(writing: ReturnType<SaveWriter>) {
  try {
    const answer = await writing;
    return answer && !answer.ok ? { ...answer, isUnmakeable: false } : answer;
  } catch (error) {
    const reason = messageOf(error);
    return {
      ok: false,
      error: `The drawing could not be saved: ${reason.replace(/\.$/, "")}.`,
      isUnmakeable: true,
    } as const;
  }
}

async function saveMarkups(desktop: QuorvelDesktop, { drawing, markups, options }: SavePicture): Promise<void> {
  const text = writeXfdf(markups, { other: options.other });
  await desktop.saveAs(new TextEncoder().encode(text), drawing.name, "xfdf", drawing.token);
}
