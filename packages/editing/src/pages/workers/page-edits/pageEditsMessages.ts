import type { DocumentFacts } from "../../files/document-facts/documentFacts";
import type { MediaClip, SoundClip } from "../../files/mediaClips";
import type { PlanOptions, PlanReport } from "../../sequence/apply-plan/applyPlan";
import type { LabelRange } from "../../sequence/labelTexts";
import type { CropSpec } from "../../sequence/pageGeometry";
import type { PagePlan } from "../../sequence/pagePlan";

/** A change to the pages of a drawing. Pages are counted from 0. */
export type PageEditJob = {
  /** Whether annotations that have an id only by their place are first given it for good. */
  readonly name?: boolean;
} & (
  | { readonly kind: "name" }
  /** `by` is in degrees, clockwise, a multiple of 90. */
  | { readonly kind: "rotate"; readonly pages: readonly number[]; readonly by: number }
  | { readonly kind: "crop"; readonly pages: readonly number[]; readonly crop: CropSpec }
  | { readonly kind: "labels"; readonly ranges: readonly LabelRange[] }
  | {
      readonly kind: "plan";
      readonly plan: PagePlan;
      /** The files that the plan takes pages from. */
      readonly sources?: readonly Uint8Array[];
      readonly options?: PlanOptions;
      readonly facts?: boolean;
    }
);

/** What can be read of a drawing, by the name of the read. */
export interface PageReads {
  readonly facts: DocumentFacts;
  readonly richMedia: readonly MediaClip[];
  readonly sounds: readonly SoundClip[];
}

export type PageRead = keyof PageReads;

/** A file crosses to the worker once: `hold` keeps it under a number, by which `ref` names it later. */
export type SentFile = { readonly bytes: Uint8Array; readonly hold?: number } | { readonly ref: number };

/** Each reply has the id of its request. */
export type PageEditsRequest = { readonly id: number } & SentFile &
  ({ readonly read: PageRead } | { readonly job: PageEditJob });

/** Lets go of a file that is held. Never answered. */
export interface ReleaseMessage {
  readonly release: number;
}

export type PageEditsReply = { readonly id: number } & (
  | { readonly kind: "read"; readonly value: PageReads[PageRead] }
  | { readonly kind: "read-error"; readonly error: string }
  /** `clean` tells that no annotation waits for its id any more. `same`: these are the bytes that were sent. */
  | { readonly kind: "bytes"; readonly bytes: Uint8Array; readonly clean: boolean; readonly links?: PlanReport }
  | { readonly kind: "bytes"; readonly same: true; readonly clean: boolean }
  /** Follows right after "bytes". */
  | { readonly kind: "facts"; readonly facts: DocumentFacts | null }
  | { readonly kind: "error"; readonly error: string }
);
