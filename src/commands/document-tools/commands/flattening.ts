import { allMarkupsHidden, countHiddenMarkups } from "@app/drawings/exporting/hiddenMarkups";
import { countText } from "@app/model/wording";
import { appStore } from "@app/state/app-store/appStore";
import { showToast } from "@app/state/app-store/toasts";
import { aboutDrawing, frontDrawing } from "@app/state/drawing/front";
import { engineInFront } from "@app/state/engine-access/adapterAccess";
import type { FlattenResult } from "@quorvel/editing/pages/output/flatten/flatten";
import { changeDrawing } from "../../pages/command-frame/changeDrawing";
import { bytesForEdit } from "../../pages/command-frame/drawingBytes";
import { recordStep } from "../action-lists/recorder";

export interface FlattenChoice {
  readonly scope: "current" | "all";
  readonly markups: boolean;
  readonly fields: boolean;
  readonly allowSigned: boolean;
}

/** Makes markups and form fields part of the pages. Hidden markups stay as they are. */
export async function flattenOpenDrawing({ scope, markups, fields, allowSigned }: FlattenChoice): Promise<boolean> {
  const pages = scope === "current" ? [appStore.get().page - 1] : undefined;
  const of = frontDrawing();
  const drawsMarkups = markups && !allMarkupsHidden();
  const flat = await changeDrawing(
    "Flatten",
    async (before) => {
      const [{ flattenPdf }, { takenMarkups }] = await Promise.all([
        import("@quorvel/editing/pages/output/flatten/flatten"),
        import("./takenMarkups"),
      ]);
      const options = { markups: drawsMarkups, fields, pages, allowSigned, keepsHidden: true };
      const { bytes, ...result } = await flattenPdf(before, options);
      if (result.drawn === 0) return { bytes: before, result };
      return { bytes, result, takes: markups ? await takenMarkups(before, bytes) : undefined };
    },
    {
      of,
      flattensFields: fields,
      async read() {
        if (!markups) return bytesForEdit();
        const { withMarkupIds } = await import("./takenMarkups");
        return withMarkupIds(await engineInFront().savePlainPdf({ hidesUnseen: true }));
      },
    },
  );
  if (!flat) return false;
  const hidden = markups && flat.drawn > 0 && frontDrawing() === of ? countHiddenMarkups() : 0;
  const stayed =
    hidden > 0
      ? `. ${countText(hidden, "hidden markup")} stayed, and others can show ${hidden === 1 ? "it" : "them"}`
      : "";
  showToast(aboutDrawing(of, `${flattenedText(flat)}${stayed}`));
  recordStep("flatten", { markups, fields, allowSigned }, scope === "current" ? ["this page only"] : []);
  return true;
}

function flattenedText({ drawn, pages, signatures, left }: Omit<FlattenResult, "dropped">): string {
  const done =
    drawn > 0 ? `Flattened ${countText(drawn, "item")} into ${countText(pages, "page")}` : "Nothing to flatten";
  const kept =
    signatures > 1 ? `. ${signatures} signatures were kept as fields` : ". The signature was kept as a field";
  const unseen = left > 0 ? `. ${countText(left, "item")} could not be drawn and stayed` : "";
  return `${done}${signatures > 0 ? kept : ""}${unseen}`;
}
