/** Keeps what a person does to the open drawing with document tools, to make a custom tool of it. */
import { showToast } from "@app/state/app-store/toasts";
import { Store } from "@app/state/store";
import { useStore } from "@app/state/useStore";
import type { StampSpec } from "@quorvel/editing/pages/output/stamps/stampSpec";
import {
  BATES_SIZE,
  type BatchStep,
  newStep,
  type StepKind,
  type StepOptions,
  toolByKind,
  WATERMARK_GREY,
} from "../steps/stepTools";
import { actionLists, isActionNameTaken, reloadActionLists, storeActionLists } from "./actionLists";
import { ACTION_LIMITS, checkAction, newActionId } from "./checkAction";

/**
 * The steps stand in the order in which they were run, and the saved tool keeps that order.
 */
interface RecorderState {
  readonly recording: boolean;
  readonly steps: readonly BatchStep[];
}

const recorder = new Store<RecorderState>({ recording: false, steps: [] });

export const useStepRecorder = (): RecorderState => useStore(recorder, (state) => state);

/**
 * Steps of an earlier recording that was not saved are dropped here.
 */
export function startRecording(): void {
  recorder.set({ recording: true, steps: [] });
  showToast("Recording: each document tool that you run becomes a step.");
}
export const discardRecording = (): void => recorder.set({ recording: false, steps: [] });
/**
 * The index is a position in the present list, so the steps behind a removed one move up by one.
 */
export const removeRecordedStep = (index: number): void =>
  recorder.set(({ steps }) => ({ steps: steps.toSpliced(index, 1) }));

/** Does nothing while nobody records. `notKept` names what the person chose that a step can't hold. */
export function recordStep(kind: StepKind, options: StepOptions, notKept: readonly string[] = []): void {
  const tool = toolByKind(kind);
  const { recording, steps } = recorder.get();
  if (!recording || !tool) return;
  // A full recording goes on: further steps are refused with a toast, and there is room again once
  // one is removed.
  if (steps.length >= ACTION_LIMITS.steps) {
    showToast(`At most ${ACTION_LIMITS.steps} steps in a tool`, "error");
    return;
  }
  recorder.set({ steps: [...steps, newStep(tool, options)] });
  showToast(`Recorded ${tool.label}${notKept.length > 0 ? ` (not kept: ${notKept.join(", ")})` : ""}`);
}

export function recordStamp(spec: StampSpec, allowSigned: boolean): void {
  // recordStep tests this as well, but the toast about a watermark picture below doesn't pass
  // through it and would show while nobody records.
  if (!recorder.get().recording) return;
  const { pages, look } = spec;
  const notKept: string[] = [];
  if (pages?.range?.trim() || (pages?.subset ?? "all") !== "all") notKept.push("page range");
  if (look?.font !== undefined && look.font !== "Helvetica") notKept.push("font");
  // Headers and Bates numbers are black unless told otherwise, watermarks grey. One value serves
  // for red, green and blue, since the three are equal in both.
  const drawn = spec.kind === "Watermark" ? WATERMARK_GREY : 0;
  // The tolerance lets rounded colours pass: with black as usual, 0.005 is no difference, while
  // red as [1, 0, 0] is named as not kept.
  if (look?.colour?.some((part) => Math.abs(part - drawn) > 0.01)) notKept.push("colour");
  // Without a chosen size there is no key at all, so the spread below adds nothing to the step.
  const size: StepOptions = look?.size === undefined ? {} : { size: look.size };
  if (spec.kind === "Header") {
    // A step holds the two centre texts alone. With "A" at top-centre and "B" at top-left, "A"
    // becomes the header text and "B" lands in `others`, to be named as not kept.
    const { "top-centre": headerText = "", "bottom-centre": footerText = "", ...others } = spec.texts;
    if (Object.values(others).some(Boolean)) notKept.push("other positions");
    recordStep("header", { headerText, footerText, ...size, allowSigned }, notKept);
  } else if (spec.kind === "Bates") {
    const { prefix = "", suffix = "", start, digits, position } = spec;
    // The Bates step takes no size, so one that differs from BATES_SIZE can only be named.
    if (look?.size !== undefined && look.size !== BATES_SIZE) notKept.push("size");
    recordStep("bates", { prefix, suffix, start, digits, position, allowSigned }, notKept);
  } else if (spec.text && !spec.image) {
    const { text, rotation = 45, behind = false } = spec;
    recordStep("watermark", { text, ...size, opacity: look?.opacity ?? 1, rotation, behind, allowSigned }, notKept);
  } else {
    showToast("A watermark picture is a file, so it is not recorded", "error");
  }
}

/** The sentence that says why not; null when the steps are a custom tool now. */
export function saveRecordedTool(typed: string): string | null {
  const { steps } = recorder.get();
  if (steps.length === 0) return "No steps were recorded";
  // The check trims the name, so the search for a name already taken must use the checked one and
  // not what was typed.
  const checked = checkAction({ id: newActionId(), name: typed, steps });
  if ("message" in checked) return checked.message;
  // Comes before the tests of name and number, so that they see tools which another window has
  // stored since.
  reloadActionLists();
  if (isActionNameTaken(checked.value.name)) return "Another tool has that name";
  if (actionLists().length >= ACTION_LIMITS.actions) return `At most ${ACTION_LIMITS.actions} tools`;
  // This stores without touching the list on view. When the browser refuses, that list and the
  // recorded steps both stay as they are, and saving can be tried again.
  if (!storeActionLists([...actionLists(), checked.value])) return "The tool could not be saved in this browser";
  reloadActionLists();
  discardRecording();
  return null;
}

/** What a step does differently from its defaults. */
export function optionSummary({ kind, options }: BatchStep): string {
  // A kind that isn't known has no fields here, so its summary is empty.
  const { fields = [], defaults = {} } = toolByKind(kind) ?? {};
  return fields
    .filter(({ key }) => options[key] !== undefined && options[key] !== defaults[key])
    .map(({ key, label, type }) => {
      // Takes a unit in brackets off the end of the label: "Size (pt)" set to 14 reads "Size: 14".
      const name = label.replace(/\s*\([^()]*\)$/, "");
      if (type === "bool") return options[key] ? name : `no ${name}`;
      return `${name}: ${options[key]}`;
    })
    .join(", ");
}
