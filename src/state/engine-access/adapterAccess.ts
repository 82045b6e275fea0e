import type { AnnotationStore } from "@quorvel/annotations/model/store/annotationStore";
import { messageOf } from "@quorvel/core/messageOf";
import { EngineNotReadyError } from "../app-store/engineNotReady";
import { showToast } from "../app-store/toasts";
import type { Drawing } from "../drawing/drawing";
import { assertInFront, DrawingLeftError, frontDrawing } from "../drawing/front";
import type { DrawingEngine, FrontEngine, MarkupAdapter } from "./markupAdapter";

let adapter: MarkupAdapter | null = null;

/** Called once, when the adapter starts. */
export function setCurrentAdapter(started: MarkupAdapter): void {
  adapter = started;
}

function startedAdapter(): MarkupAdapter {
  if (!adapter) throw new EngineNotReadyError("@quorvel-engine/viewer", "the engine adapter has not started");
  return adapter;
}

/** For what doesn't depend on the drawing in front. All else is reached by `engineFor`, `engineInFront` or `callEngine`. */
export function currentAdapter(): FrontEngine {
  return startedAdapter();
}

/**
 * The engine for one drawing, to be kept through every wait. Once that drawing is no longer in front, its operations throw
 * `DrawingLeftError`: they never act on another. Null stands for the time in which none is in front.
 */
export function engineFor(drawing: Drawing | null): DrawingEngine {
  return new Proxy(startedAdapter(), {
    get(engine, name) {
      const operation = Reflect.get(engine, name);
      if (typeof operation !== "function") return operation;
      return (...given: unknown[]) => {
        assertInFront(drawing);
        return Reflect.apply(operation, engine, given);
      };
    },
  });
}

/**
 * The engine for what is in front at this moment: for work that ends before any wait, and for views that follow the front.
 * Whoever waits has asked for the drawing before, and goes on with `engineFor`.
 */
export function engineInFront(): DrawingEngine {
  return engineFor(frontDrawing());
}

/** The markups of the drawing in front, for reading; null while there is none. */
export function storeInFront(): AnnotationStore | null {
  return adapter?.annotationStore() ?? null;
}

/**
 * Lets the adapter do something for the person, who knows it by this label. A failure is shown under the label: then the
 * result is missing, or the promise is rejected for those who wait for it. The engine is bound to the drawing that is in
 * front now, or to the one that is named: the work may wait, and keeps to it.
 */
export function callEngine<Result>(
  label: string,
  work: (engine: DrawingEngine) => Result,
  drawing: Drawing | null = frontDrawing(),
): Result | undefined {
  try {
    const result = work(engineFor(drawing));
    return result instanceof Promise ? (reported(label, result) as Result) : result;
  } catch (error) {
    reportEngineFailure(label, error);
    return undefined;
  }
}

function reported<Value>(label: string, work: Promise<Value>): Promise<Value> {
  // This promise has a handler: where nobody waits for the returned one, that is no unhandled rejection.
  work.catch((error) => reportEngineFailure(label, error));
  return work;
}

export function reportEngineFailure(label: string, error: unknown): void {
  const message = messageOf(error);
  if (error instanceof DrawingLeftError) {
    showToast(`${label} was stopped: ${message}.`, "error");
    return;
  }
  const isWaiting = error instanceof EngineNotReadyError || /not implemented/i.test(message);
  showToast(isWaiting ? `${label} is waiting on the engine. ${message}.` : `${label} failed: ${message}`, "error");
  console.error(`${label}:`, error);
}
