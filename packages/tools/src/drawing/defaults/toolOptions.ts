import type { Annotation } from "@quorvel/annotations/model/markupRecord";
import type { Tool, ToolEmitter } from "../base/tool";

/** What a tool manager sets for all its tools. */
export interface ToolOptions {
  readonly snapRadiusPixels: number;
  /** A pointer that moved less has tapped. */
  readonly tapPixels: number;
  /** May change a new markup; null refuses it. */
  readonly beforeAdd: ((markup: Annotation, tool: Tool) => Annotation | null) | null;
  /** The form in which a draft is drawn; null draws the draft itself. */
  readonly displayDraft: ((draft: Annotation, tool: Tool) => Annotation | null | undefined) | null;
  /** Asks before a half-drawn path of so many points is thrown away; a yes calls `discard`. */
  readonly confirmDiscard: ((points: number, discard: () => void) => void) | null;
}

function withDefaults(options: Partial<ToolOptions>): ToolOptions {
  const {
    snapRadiusPixels = 20,
    tapPixels = 10,
    beforeAdd = null,
    displayDraft = null,
    confirmDiscard = null,
  } = options;
  return Object.freeze({ snapRadiusPixels, tapPixels, beforeAdd, displayDraft, confirmDiscard });
}

const DEFAULTS = withDefaults({});

/** By the emitter that a manager shares with its tools. */
const optionsOfManagers = new WeakMap<ToolEmitter, ToolOptions>();

export function setToolOptions(events: ToolEmitter, options: Partial<ToolOptions>): void {
  optionsOfManagers.set(events, withDefaults(options));
}

/** The defaults for a tool without a manager. */
export function toolOptions(events: ToolEmitter | null): ToolOptions {
  return (events && optionsOfManagers.get(events)) ?? DEFAULTS;
}

const ownSettingsHooks = new WeakMap<Tool, () => void>();

/** Called whenever the tool's own settings change. */
export function setOwnSettingsHook(tool: Tool, hook: (() => void) | null): void {
  if (hook) ownSettingsHooks.set(tool, hook);
  else ownSettingsHooks.delete(tool);
}

export function notifyOwnSettings(tool: Tool): void {
  ownSettingsHooks.get(tool)?.();
}
