import { sess } from "@app/commands/pages/command-frame";
import type { SanitiseCategory, SanitiseResult } from "@quorvel/editing/pages/hidden-information/sanitise";
import { changeDrawing } from "./changeDrawing";

/** What can be looked for. What lies under other things, or outside the page, can't be found yet. */
export type OfferedCategory = Exclude<SanitiseCategory, "overlapping" | "outsidePage">;

export type SanitiseChoices = Readonly<Record<OfferedCategory, boolean>>;

/** Takes hidden information out of the drawing in front. Null when it was refused or failed, which the person is told. */
export function sanitiseOpenDrawing(
  choices: SanitiseChoices,
  allowSigned: boolean,
): Promise<Omit<SanitiseResult, "bytes"> | null> {
  return changeDrawing(
    "Remove hidden information",
    async (before) => {
      const [{ sanitise }, { remainingMarkups }] = await Promise.all([
        import("@quorvel/editing/pages/hidden-information/sanitise"),
        import("./remainingMarkups"),
      ]);
      const options = { ...choices, overlapping: false, outsidePage: false, allowSigned };
      const { bytes, ...result } = await sanitise(before, options);
      return { bytes, result, xfdf: await remainingMarkups(before, bytes, choices.markups) };
    },
    {
      async read() {
        const { withMarkupIds } = await import("./remainingMarkups");
        return withMarkupIds(await sess().savePlainPdf());
      },
      startsAfresh: true,
    },
  );
}

const grouped = new Intl.NumberFormat("en-GB");

/** What was left because its page was too large to check whole. */
export function partialCheckText({ pages, judged, left }: NonNullable<SanitiseResult["partial"]>): string {
  const subject =
    pages === 1 ? "1 page was too large to check whole: its" : `${pages} pages were too large to check whole: their`;
  return `${subject} first ${grouped.format(judged)} items were checked and ${grouped.format(left)} were left as they are.`;
}
