/**
 * What the list shows and calls that stands elsewhere and isn't built yet. `isOffered` hides its buttons until then;
 * whoever builds it hands it on here.
 */
import { notBuilt } from "@quorvel/core/notBuilt";
import type { ComponentType } from "react";

// ./import-and-grouping

/** Rows of a CSV that no markup answers to: whether they become notes is the user's choice. */
export interface CsvQuestion {
  readonly name: string;
  readonly text: string;
  readonly plan: unknown;
}
export const importCsvFile: (file: File, ask: (question: CsvQuestion) => void) => Promise<void> = notBuilt;
export const CsvAskBar: ComponentType<{ readonly question: CsvQuestion; readonly onClose: () => void }> = () => null;

// src/markuplist/outputs
export const appendSummaryPages: () => Promise<boolean> = notBuilt;
export const exportMarkupsXml: () => void = notBuilt;
