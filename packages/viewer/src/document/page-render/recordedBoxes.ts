import type { HiddenGroups } from "../../rendering/coarse-pass/hiddenGroups";
import type { RenderRequest } from "../../rendering/planning/renderRequest";
import type { OperationBoxes, RendererPage } from "../renderer/rendererLibrary";

interface Recording {
  readonly page: RendererPage;
  readonly kind: string;
  readonly boxes: OperationBoxes;
}

/** The boxes of half a million operations take 2 MB. */
const MAX_RECORDINGS = 8;

/**
 * What each operation of a page painted when the whole page was drawn, so that a part of it can be drawn without the
 * others. The oldest recordings go first.
 */
export class RecordedBoxes {
  readonly #recordings: Recording[] = [];

  get(page: RendererPage, kind: string): OperationBoxes | null {
    return this.#recordings.find((recording) => recording.page === page && recording.kind === kind)?.boxes ?? null;
  }

  add(recording: Recording): void {
    if (this.get(recording.page, recording.kind)) return; // two renders at once
    this.#recordings.push(recording);
    if (this.#recordings.length > MAX_RECORDINGS) this.#recordings.shift();
  }
}

/** Renders of one kind paint the same with each operation, and at the same place. */
export function boxKind({ rotation, includeAnnotations }: RenderRequest, hiddenGroups: HiddenGroups | null): string {
  return [rotation, includeAnnotations === true, ...(hiddenGroups ?? [])].join();
}
