import { withShownLayers } from "@app/drawings/exporting/pdfCopies";
import type { Turn } from "@app/state/drawing/turns";
import { engineInFront } from "@app/state/engine-access/adapterAccess";
import type { SanitiseCategory, SanitiseResult } from "@quorvel/editing/pages/hidden-information/sanitise/sanitise";
import { changeDrawing } from "../../pages/command-frame/changeDrawing";
import { recordStep } from "../action-lists/recorder";

export type SanitiseChoices = Readonly<Record<SanitiseCategory, boolean>>;

/** Takes hidden information out of the drawing in front. Null when it was refused or failed, which the person is told. */
export async function sanitiseOpenDrawing(
  choices: SanitiseChoices,
  allowSigned: boolean,
  within?: Turn,
): Promise<Omit<SanitiseResult, "bytes"> | null> {
  const removed = await changeDrawing(
    "Remove hidden information",
    async (before) => {
      const [{ sanitise }, { hiddenContentRemover }, { jpegCodec }, { takenMarkups }] = await Promise.all([
        import("@quorvel/editing/pages/hidden-information/sanitise/sanitise"),
        import("@quorvel/editing/content/clean-up/croppedPages"),
        import("../../content/contentHandle"),
        import("./takenMarkups"),
      ]);
      const options = { ...choices, allowSigned, geometry: hiddenContentRemover(jpegCodec) };
      const { bytes, ...result } = await sanitise(before, options);
      const takesAll = choices.markups;
      return { bytes, result, takes: await takenMarkups(before, bytes, takesAll), takesAll };
    },
    {
      async read() {
        const { withMarkupIds } = await import("./takenMarkups");
        const bytes = await engineInFront().savePlainPdf();
        return withMarkupIds(choices.layers ? await withShownLayers(bytes) : bytes);
      },
      startsAfresh: true,
      within,
    },
  );
  if (removed) recordStep("sanitise", { ...choices, allowSigned });
  return removed;
}

const grouped = new Intl.NumberFormat("en-GB");

/** What was left because its page was too large to check whole. */
export function partialCheckText({ pages, judged, left }: NonNullable<SanitiseResult["partial"]>): string {
  const subject =
    pages === 1 ? "1 page was too large to check whole: its" : `${pages} pages were too large to check whole: their`;
  return `${subject} first ${grouped.format(judged)} items were checked and ${grouped.format(left)} were left as they are.`;
}
