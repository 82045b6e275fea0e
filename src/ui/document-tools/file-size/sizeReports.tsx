/*
 * Turns the finished reports of an optimise, a picture shrink and a space audit into tables. Each
 * result component formats its numbers into rows of text first, so ReportTable has nothing left to
 * do but lay them out. ShrinkResult also lists the pictures as buttons that lead to their pages.
 */
import { countText } from "@app/model/wording";
import { goTo } from "@app/state/engine-access/engineCommands";
import type { SpaceAudit } from "@quorvel/editing/pages/size/audit-and-reduce/auditSpace";
import type { OptimiseReport } from "@quorvel/editing/pages/size/optimise";
import {
  describeImage,
  formatShrinkReport,
  type ShrinkReport,
  type ShrinkUnit,
} from "@quorvel/editing/pages/size/shrinkPictures";
import { byteText, shareText } from "./sizeTexts";

/**
 * All three are finished text; an empty note leaves its cell blank.
 */
type Row = readonly [what: string, size: string, note: string];

/**
 * The row key joins the first text and the note, because "Images left as they are" can occur
 * several times with different reasons. Two rows that share both texts would clash.
 */
function ReportTable({ label, rows }: { readonly label: string; readonly rows: readonly Row[] }) {
  return (
    <table className="table" aria-label={label}>
      <tbody>
        {rows.map(([what, size, note]) => (
          <tr key={`${what} ${note}`}>
            <td>{what}</td>
            <td className="number">{size}</td>
            <td className="number">{note}</td>
          </tr>
        ))}
      </tbody>
    </table>
  );
}

/** Why pictures stay large that should have become smaller. */
const SHORTCOMINGS = [
  "larger than the pixel limit",
  "JPEG not readable here",
  "stream not readable or larger than declared",
  "decode budget used up",
  "time limit reached",
];

export function OptimiseResult({ report }: { readonly report: OptimiseReport }) {
  const { before, after, images, fonts, compressed, duplicates, structure, unused } = report;
  // Builds a row whose note starts with the share of the original file. With before at 2,097,152
  // bytes, part("Images", 524288, "4 of 10") gives "Images", "512 KB" and "25%, 4 of 10".
  const part = (what: string, bytes: number, ...notes: readonly string[]): Row => [
    what,
    byteText(bytes),
    [shareText(bytes, before), ...notes].join(", "),
  ];
  // From 4,194,304 to 3,145,728 bytes the second row reads "3.0 MB" and "-25%". An equal or larger
  // result reads "no smaller", so no share of a negative saving is shown.
  const rows: Row[] = [
    ["Before", byteText(before), ""],
    ["After", byteText(after), after < before ? `-${shareText(before - after, before)}` : "no smaller"],
  ];
  if (images) {
    const notes = [`${images.recompressed} of ${images.images}`];
    if (images.downsampled > 0) notes.push(`${images.downsampled} downsampled`);
    // Clamped at zero: if the pictures grew, the row reports no saving rather than a negative
    // size.
    rows.push(part("Images", Math.max(0, images.bytesBefore - images.bytesAfter), ...notes));
    // The reasons are looked up as keys, so the texts in SHORTCOMINGS must match those of the
    // report letter for letter. A missing or zero count gives no row, and a reason outside the
    // list is not shown.
    const left = SHORTCOMINGS.filter((reason) => images.skipped[reason]);
    rows.push(...left.map((reason): Row => ["Images left as they are", String(images.skipped[reason]), reason]));
  }
  if (fonts) {
    const saved = Math.max(0, fonts.bytesBefore - fonts.bytesAfter);
    rows.push(part("Fonts", saved, `${fonts.subset} of ${fonts.fonts}`));
  }
  // These three rows appear even at zero, while the images and fonts above depend on the report
  // having them. The count of unused objects is added when there are some.
  rows.push(
    part("Compressed streams", compressed.bytes, String(compressed.streams)),
    part("Duplicate streams", duplicates.bytes, String(duplicates.streams)),
    part("File structure", structure, ...(unused.objects > 0 ? [`${unused.objects} unused`] : [])),
  );
  return <ReportTable label="What was saved" rows={rows} />;
}

/**
 * Caps the buttons in the list. The "Images" row still gives the full counts, and the text under
 * "Per image quality" is made from the whole report.
 */
const MOST_PICTURES = 60;

interface ShrinkResultProps {
  readonly report: ShrinkReport;
  readonly unit: ShrinkUnit;
  /** Before the person is shown another page. */
  readonly onLeave: () => void;
}

export function ShrinkResult({ report, unit, onLeave }: ShrinkResultProps) {
  const { before, after, savedPercent, images, changed, skipped, skippedBecause, largest, details } = report;
  // The percentage comes ready from the report, not from shareText. Every reason in skippedBecause
  // gets a row, where OptimiseResult picks from its own list.
  const rows: Row[] = [
    ["Before", byteText(before), ""],
    ["After", byteText(after), after < before ? `-${savedPercent}%` : "no smaller"],
    ["Images", `${images} found`, `${changed} changed, ${skipped} left`],
    ...Object.entries(skippedBecause).map(([reason, count]): Row => [reason, String(count), ""]),
  ];
  if (largest) rows.push(["Largest", byteText(largest.before), `to ${byteText(largest.after)}`]);
  return (
    <>
      <ReportTable label="What was saved" rows={rows} />
      <ul className="pictures" aria-label="Images">
        {details.slice(0, MOST_PICTURES).map((detail, index) => {
          // The default applies to a picture that carries no reason; it is shown when the status
          // is something other than "changed".
          const { at, status, reason = "left" } = detail;
          const outcome = status === "changed" ? `${byteText(detail.before)} to ${byteText(detail.after)}` : reason;
          return (
            // biome-ignore lint/suspicious/noArrayIndexKey: the list never changes, and pictures within pages have no names
            <li key={index}>
              <button
                type="button"
                className="btn link"
                title={at && "Go to this page"}
                disabled={!at}
                onClick={() => {
                  // The button is already disabled without a place; this check also tells
                  // TypeScript that at is set in the lines below.
                  if (!at) return;
                  // Called before goTo, so the owner can act while the old page is still the one
                  // shown.
                  onLeave();
                  goTo(at.page);
                }}
              >
                {`${describeImage(detail, unit)} - ${outcome}`}
              </button>
            </li>
          );
        })}
      </ul>
      <details>
        <summary>Per image quality</summary>
        <pre>{formatShrinkReport(report, "drawing.pdf", unit)}</pre>
      </details>
    </>
  );
}

/**
 * The share is a fraction of one: 0.5 is shown as "50.0%". One decimal is kept at every size,
 * where shareText drops it from 10% up.
 */
export function AuditResult({ audit }: { readonly audit: SpaceAudit }) {
  const { fileBytes, pages, rows } = audit;
  return (
    <>
      <p>{`${byteText(fileBytes)} in ${countText(pages, "page")}`}</p>
      <ReportTable
        label="What takes the space"
        rows={rows.map(({ label, bytes, share }) => [label, byteText(bytes), `${(100 * share).toFixed(1)}%`])}
      />
      <p className="quiet">Nothing was changed. Use Optimise to make the file smaller.</p>
    </>
  );
}
