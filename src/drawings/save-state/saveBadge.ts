/*
 * Turns the progress of keeping and saving a drawing into the word, sentence, tone and icon of one
 * badge. The target picks the wording: a live session is told by its counts of changes, a file by
 * its own progress first and its draft's after that, and a browser or library drawing by how far
 * keeping it has come. Nothing here holds state or starts a timer: the caller passes in `now`, so
 * an age such as "59 s ago" is as old as the last call.
 */
import { countText } from "@app/model/wording";
import type { LiveSaving } from "@app/state/engine-access/hooks/commandHooks";
import type { FileProgress, KeepingProgress, SaveTarget } from "./saveState";

export interface SaveBadge {
  readonly text: string;
  readonly title: string;
  /**
   * "draft" is for markups that are kept, but not yet where Save would put them.
   */
  readonly tone: "off" | "ok" | "busy" | "draft" | "warn";
  readonly icon: "tick" | "spinner" | "draft" | "error" | "cloud";
}

export interface SaveBadgeOptions {
  readonly dirty: boolean;
  readonly file: FileProgress;
  /** The drawing's. */
  readonly name?: string;
  /** Why the draft of a drawing in a browser lies there without the drawing. */
  readonly keepNote?: string | null;
  /** The label of the shortcut for Save. */
  readonly saveKey?: string | null;
  /**
   * Read for the target "session" alone. If it is left out or null, the session counts as open
   * with nothing pending, which gives "Live".
   */
  readonly live?: LiveSaving | null;
  /** The library keeps the drawing among those of a project, not in My documents. */
  readonly isInProject?: boolean;
}

const badge = (tone: SaveBadge["tone"], icon: SaveBadge["icon"], text: string, title: string): SaveBadge => ({
  ...{ text, title, tone, icon },
});

/** Tells in a word, and in a sentence, how safe the drawing is. `now` is in ms since 1970. */
export function saveBadge(
  state: KeepingProgress,
  target: SaveTarget,
  now: number,
  options: SaveBadgeOptions,
): SaveBadge {
  if (target === "none") return badge("off", "tick", "", "");
  if (target === "session") return liveBadge(options.live ?? { status: "open", pending: 0, unshared: 0 });
  return target === "file" ? fileBadge(state, options) : keptBadge(state, target, now, options);
}

/**
 * The order of the checks is their rank. A write of the file that runs or has failed goes before
 * `dirty`, so "Not saved" stays even if a draft was kept meanwhile. The draft's state counts only
 * for a dirty drawing.
 */
function fileBadge(state: KeepingProgress, { dirty, file, name, saveKey }: SaveBadgeOptions): SaveBadge {
  const pdf = name || "the PDF";
  const save = saveKey ? `Save (${saveKey})` : "Save";
  if (file.kind === "saving") return badge("busy", "spinner", "Saving...", `Writing ${pdf} to disk`);
  if (file.kind === "error") return badge("warn", "error", "Not saved", `${pdf} was not saved: ${file.message}`);
  if (!dirty) {
    // "saving" and "error" have returned above, so what isn't "saved" here has no save to give a
    // time for.
    if (file.kind !== "saved") return badge("ok", "tick", "Saved", `No changes since ${pdf} was opened`);
    const time = clockTime(file.at);
    return badge("ok", "tick", `Saved ${time}`, `Saved in ${pdf} on this computer at ${time}`);
  }
  const notYet = `Not in ${pdf} yet`;
  if (state.kind === "error") {
    const cause = `${notYet}, and the draft could not be kept: ${withoutStop(state.message)}.`;
    return badge("warn", "error", "Not saved", `${cause} ${save} to write the markups into the PDF.`);
  }
  if (state.kind === "saved") {
    const time = clockTime(state.at);
    const kept = `A draft of your markups was kept on this computer at ${time}; it comes back if the app closes.`;
    return badge("draft", "draft", `Draft kept ${time}`, `${notYet}. ${kept} ${save} writes them into the PDF.`);
  }
  // Reached by every other state of the draft, so one that waits and one that is being written
  // read the same.
  const soon = "a draft is kept on this computer in a moment.";
  return badge("busy", "draft", "Unsaved", `${notYet}. ${save} writes the markups into the PDF; ${soon}`);
}

function keptBadge(
  state: KeepingProgress,
  target: "browser" | "library",
  now: number,
  { file, isInProject, keepNote }: SaveBadgeOptions,
): SaveBadge {
  const inLibrary = isInProject ? "to the project" : "to My documents";
  const where = target === "library" ? inLibrary : "in this browser";
  switch (state.kind) {
    case "idle":
      // As a download, too.
      if (file.kind === "saved") {
        const time = clockTime(file.at);
        return badge("ok", "tick", `Saved ${time}`, `Nothing changed since it was saved at ${time}`);
      }
      return badge("ok", "tick", "Saved", "Nothing changed since opening");
    case "pending":
      return badge("busy", "draft", "Unsaved", "Saving in a moment");
    case "saving":
      return badge("busy", "spinner", "Saving...", `Saving ${where}`);
    case "error": {
      // With `isOnlyHere` the person has to act before closing the tab; otherwise the next change
      // tries again.
      const later = state.isOnlyHere ? ONLY_HERE : "Changes are kept and saved again on the next change.";
      return badge("warn", "error", "Not saved", `Not saved: ${withoutStop(state.message)}. ${later}`);
    }
    case "saved": {
      const time = clockTime(state.at);
      const ago = agoText(now - state.at);
      if (target === "library") return badge("ok", "tick", `Saved ${time}`, `Saved ${where}, ${ago}`);
      const kept = `A draft of your markups is kept in this browser (${ago}).`;
      const save = "Save keeps the drawing in My documents and downloads the markups.";
      // The note stands between the two sentences, so it has to be a whole sentence with its own
      // full stop.
      if (keepNote) return badge("draft", "draft", `Markups kept ${time}`, `${kept} ${keepNote} ${save}`);
      return badge("draft", "draft", `Draft kept ${time}`, `${kept} ${save}`);
    }
  }
}

export const ONLY_HERE = "Only this tab has your last changes: make room, or download them before you close it.";

/** Reasons come with a full stop, or without one. */
export const withoutStop = (reason: string) => reason.replace(/\.$/, "");

/**
 * `unshared` is subtracted from `pending` as a part of it: 3 pending with 1 unshared reads
 * "Sending 2 changes". What is still on its way is told before what was refused, so 1 and 1 gives
 * "Not all shared".
 */
function liveBadge({ status, pending, unshared }: LiveSaving): SaveBadge {
  const changes = countText(pending, "change");
  switch (status) {
    case "offline": {
      const lost = "No connection to the session.";
      if (pending === 0) {
        const kept = "What you draw is kept in this tab and sent when the connection is back.";
        return badge("warn", "draft", "Offline", `${lost} ${kept}`);
      }
      const sent = `${changes} kept in this tab are sent when the connection is back.`;
      return badge("warn", "draft", `Offline, ${changes} waiting`, `${lost} ${sent} Keep this tab open until then.`);
    }
    case "ended": {
      const since = "Markups made since then are not on the server; save a copy to keep them.";
      return badge("warn", "error", "Not saved", `The session has ended. ${since}`);
    }
    case "waiting": {
      const what = pending === 0 ? "your changes" : changes;
      return badge("warn", "draft", "Waiting", `Waiting for the session to accept ${what}. Keep this tab open.`);
    }
    case "open":
      if (pending > unshared) {
        return badge(
          "busy",
          "spinner",
          "Syncing...",
          `Sending ${countText(pending - unshared, "change")} to the session`,
        );
      }
      if (unshared > 0) {
        const refused = `The session did not take ${changes}, so nobody else sees ${unshared === 1 ? "it" : "them"}.`;
        return badge("warn", "error", "Not all shared", `${refused} Save a copy to keep what is on your sheets.`);
      }
      return badge("ok", "cloud", "Live", "Changes are saved on the live session's server");
  }
}

/** Hours and minutes, as the person's computer writes them. */
export function clockTime(at: number): string {
  return new Date(at).toLocaleTimeString([], { hour: "2-digit", minute: "2-digit" });
}

/**
 * Seconds are cut off, minutes and hours rounded, and hours come from the rounded minutes: 90 min
 * is 1.5 h and reads "2 h ago", 59.5 min becomes 60 and reads "1 h ago". An `at` later than `now`
 * gives "just now".
 */
function agoText(milliseconds: number): string {
  const seconds = milliseconds / 1000;
  if (seconds < 10) return "just now";
  if (seconds < 60) return `${Math.floor(seconds)} s ago`;
  const minutes = Math.round(seconds / 60);
  return minutes < 60 ? `${minutes} min ago` : `${Math.round(minutes / 60)} h ago`;
}
