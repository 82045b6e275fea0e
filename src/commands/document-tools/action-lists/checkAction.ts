/*
 * Turns data of unknown shape, from storage, an import or the recorder, into tools that the rest
 * can rely on. checkAction goes through the name, the number of steps and then the steps, handing
 * their options to checkStepOptions, and the first fault comes back as a sentence. What passes is
 * built anew with a trimmed name and complete options, so that unknown keys of a tool or step
 * don't get through.
 */
import { isPlainObject } from "@quorvel/core/plainObject";
import {
  type BatchStep,
  newStep,
  type StepField,
  type StepOptions,
  type StepTool,
  type StepValue,
  toolByKind,
} from "../steps/stepTools";

/** A chain of steps that people keep under a name, and call a custom tool. */
export interface BatchAction {
  readonly id: string;
  readonly name: string;
  readonly steps: readonly BatchStep[];
}

export const ACTION_LIMITS = { actions: 30, steps: 20, nameLength: 60, importBytes: 262_144 } as const;
const MAX_TEXT = 500;
const SHOWN_KEY = 40;
const ID = /^[A-Za-z0-9_-]{1,40}$/;

/**
 * Tells apart ids made within the same millisecond, and starts again at 0 when the module is
 * loaded again.
 */
let lastId = 0;

export function newActionId(): string {
  // Base 36 gives only digits and small letters, so the result fits the ID pattern and survives
  // being stored and read.
  return `a${Date.now().toString(36)}${(lastId++).toString(36)}`;
}

/** What was read, or the sentence that says what is wrong with it. */
export type Checked<Value> = { readonly value: Value } | { readonly message: string };

/** Gives all options of a kind, the given ones over the defaults. */
export function checkStepOptions(tool: StepTool, options: unknown): Checked<StepOptions> {
  if (options === undefined || options === null) return { value: { ...tool.defaults } };
  if (!isPlainObject(options)) return { message: `${tool.label}: options must be an object` };
  for (const [key, value] of Object.entries(options)) {
    const field = tool.fields.find((candidate) => candidate.key === key);
    // The key comes from the input and may be of any length, so the message shows its first 40
    // characters.
    const fault = field ? faultOf(field, value) : `unknown option "${key.slice(0, SHOWN_KEY)}"`;
    if (fault) return { message: `${tool.label}: ${fault}` };
  }
  // The given options come last and win: `{ part: "3b" }` over the defaults changes the part and
  // leaves allowSigned as it was.
  return { value: { ...tool.defaults, ...(options as Record<string, StepValue>) } };
}

function faultOf({ label, type, min = -1e9, max = 1e9, choices = [] }: StepField, value: unknown): string | null {
  if (type === "bool") return typeof value === "boolean" ? null : `${label} must be on or off`;
  if (type === "number") {
    // NaN fails both comparisons and so counts as out of range. A number in quotes fails the type
    // test.
    const isInRange = typeof value === "number" && value >= min && value <= max;
    return isInRange ? null : `${label} is out of range`;
  }
  if (typeof value !== "string" || value.length > MAX_TEXT) {
    return `${label} must be text of at most ${MAX_TEXT} characters`;
  }
  return type === "select" && !choices.includes(value) ? `${label} has an unknown choice` : null;
}

export function checkAction(action: unknown): Checked<BatchAction> {
  if (!isPlainObject(action)) return { message: "An action must be an object" };
  // A missing name, or one that isn't text, becomes empty and gets the same message as an empty
  // one.
  const name = typeof action.name === "string" ? action.name.trim() : "";
  if (!isActionName(name)) return { message: "An action needs a name of 1 to 60 characters" };
  if (!Array.isArray(action.steps)) return { message: `${name}: steps must be a list` };
  if (action.steps.length > ACTION_LIMITS.steps) return { message: `${name}: at most ${ACTION_LIMITS.steps} steps` };
  const steps: BatchStep[] = [];
  for (const step of action.steps as readonly unknown[]) {
    if (!isPlainObject(step)) return { message: `${name}: a step must be an object` };
    const tool = toolByKind(step.kind);
    if (!tool) return { message: `${name}: unknown step "${String(step.kind).slice(0, SHOWN_KEY)}"` };
    const options = checkStepOptions(tool, step.options);
    if ("message" in options) return { message: `${name}: ${options.message}` };
    steps.push(newStep(tool, options.value));
  }
  // An unfit id is no reason to refuse a tool; it gets a new one.
  const id = typeof action.id === "string" && ID.test(action.id) ? action.id : newActionId();
  return { value: { id, name, steps } };
}

export function isActionName(name: string): boolean {
  return name !== "" && name.length <= ACTION_LIMITS.nameLength;
}
