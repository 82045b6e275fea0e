/*
 * Saves the open drawing as several files by the rule the person picks. Page counts, ranges, sizes
 * and bookmarks become a SplitRequest for saveSplitCopy, while disciplines go their own way:
 * DisciplinePanel hands up a plan, and saveSplitByDiscipline carries it out. Both ways pass
 * through `run` of useSplitRun, which supplies the busy state and the message under the fields.
 * What is typed for each rule lives in the dialog's own state, so going to another rule and back
 * loses nothing but that message.
 */
import "../documentTools.css";
import { openSecurityDialog } from "@app/forms/document-security/securityDialog";
import { countText } from "@app/model/wording";
import { useAppStore } from "@app/state/app-store/useAppStore";
import { usePagePanelStore, useSheetLabels } from "@app/state/panel-stores/hooks";
import { Button } from "@app/widgets/button/Button";
import { ChosenSheets } from "@app/widgets/dialog-shell/ChosenSheets";
import { DialogShell } from "@app/widgets/dialog-shell/DialogShell";
import { Choice, RadioRow } from "@app/widgets/field/choices";
import { Field } from "@app/widgets/field/Field";
import { Notice } from "@app/widgets/notices";
import type { SplitRequest } from "@quorvel/editing/pages/files/splitFiles";
import { hasCustomLabels } from "@quorvel/editing/pages/sequence/labelTexts";
import { ambiguousRangeItems, parsePageRange } from "@quorvel/editing/pages/sequence/pageRanges";
import { type ReactNode, useId, useState } from "react";
import { BatesFields, FIRST_NUMBERING } from "../BatesFields";
import { DisciplinePanel, FIRST_DISCIPLINES } from "../disciplines/DisciplinePanel";
import { type DisciplinePlan, type SavedDisciplines, saveSplitByDiscipline } from "../disciplines/saveByDiscipline";
import { BYTES_PER_MB } from "../file-size/sizeTexts";
import { NumberInput } from "../NumberInput";
import { SignedCheck, useSignedChangeGuard } from "../stamps/signedChangeGuard";
import { type SavedParts, saveSplitCopy } from "./splitCopies";
import { useSplitRun } from "./useSplitRun";

/**
 * "discipline" is the odd one out: it has no SplitRequest and needs a plan before it can run.
 */
type Rule = "pages" | "ranges" | "size" | "bookmarks" | "discipline";

const close = () => openSecurityDialog(null);

/** Saves the drawing as several files, and leaves it as it is. */
export function SplitDialog() {
  const isReady = useAppStore(({ doc }) => doc.phase === "ready");
  const isBusy = usePagePanelStore(({ busy }) => busy !== null);
  const facts = usePagePanelStore((state) => state.facts);
  const version = usePagePanelStore((state) => state.version);
  // An empty list means that there are no custom labels, or that the facts are not in yet. The
  // hint, the reading of ranges, the search for ambiguous items and the split itself get this same
  // list, so that they agree on what a typed item means.
  const labels = facts && hasCustomLabels(facts.labels) ? facts.labels : [];
  const guard = useSignedChangeGuard();
  const group = useId();
  const [rule, setRule] = useState<Rule>("pages");
  const [every, setEvery] = useState(1);
  const [ranges, setRanges] = useState("");
  const [megabytes, setMegabytes] = useState(5);
  const [naming, setNaming] = useState<"parts" | "bates">("parts");
  const [bates, setBates] = useState(FIRST_NUMBERING);
  const [disciplines, setDisciplines] = useState(FIRST_DISCIPLINES);
  // Stays null until the panel hands up a plan. The Split button is disabled for the discipline
  // rule as long as it is null.
  const [plan, setPlan] = useState<DisciplinePlan | null>(null);
  const { isSplitting, message, run, forget } = useSplitRun();

  // Must not be called for the discipline rule: the last line treats whatever is not pages, ranges
  // or size as bookmarks.
  const request = (): SplitRequest => {
    // The field accepts fractions, but a file holds whole pages: 2.9 becomes 2.
    if (rule === "pages") return { kind: "pages", every: Math.trunc(every) };
    if (rule === "ranges") return { kind: "ranges", text: ranges };
    // Rounded because a fraction of a megabyte, such as 0.01, need not come to a whole number of
    // bytes.
    return rule === "size" ? { kind: "size", maxBytes: Math.round(megabytes * BYTES_PER_MB) } : { kind: "bookmarks" };
  };
  // The signal comes from `run`, so both kinds of split can be stopped when the dialog goes away.
  // Each kind brings the function that words its own success.
  const split = () => {
    if (rule === "discipline") {
      return plan && run((signal) => saveSplitByDiscipline(plan, guard.allow, signal), disciplinesText);
    }
    // The numbering is passed on only while Bates names are chosen. Numbers typed before switching
    // back to part numbers stay in the state but have no effect.
    const options = { allowSigned: guard.allow, bates: naming === "bates" ? bates : null, labels };
    return run((signal) => saveSplitCopy(request(), { ...options, signal }), partsText);
  };
  // Draws one radio row, with its field beside it only while its rule is chosen. The field is
  // taken away with the choice, which is why its value must be held outside the row.
  const ruleRow = (value: Rule, label: string, field?: ReactNode) => (
    <div className="line">
      <RadioRow
        group={group}
        label={label}
        value={rule === value}
        onChoose={() => {
          setRule(value);
          // The message was about the former rule. Dropping it also turns Close back into Cancel
          // and brings back the signature check after a save.
          forget();
        }}
      />
      {rule === value && field}
    </div>
  );
  // Worked out for every rule, although only the ranges rule shows it, because useSheetLabels is a
  // hook and must run on each render. The parsed pages count from 0 and are raised by one for
  // ChosenSheets: index 3 is shown as 4.
  const typed = parsePageRange(ranges, useSheetLabels().length, labels);
  // Finds typed items that fit a label as well as a page number. If the third sheet is labelled
  // "5", a typed "5" means that sheet and not the fifth one, and the notice says so.
  const ambiguous = rule === "ranges" ? ambiguousRangeItems(ranges, labels.length, labels) : [];
  // No message and a refusal both count as not saved, so the signature check stays on show for
  // another try.
  const isSaved = message?.ok === true;
  return (
    <DialogShell
      title="Split"
      onClose={close}
      holdsBackdrop={isSplitting}
      footer={
        <>
          <span className="fill" />
          <Button onClick={close}>{isSaved ? "Close" : "Cancel"}</Button>
          <Button
            kind="primary"
            takesEnter
            busy={isSplitting}
            disabled={!isReady || isBusy || guard.blocked || (rule === "discipline" && !plan)}
            onClick={split}
          >
            Split
          </Button>
        </>
      }
    >
      <div className="document-tool">
        <fieldset>
          <legend>Split by</legend>
          {ruleRow(
            "pages",
            "Number of pages",
            <>
              <NumberInput label="Pages per file" value={every} least={1} most={5000} step="any" onChange={setEvery} />
              per file
            </>,
          )}
          {ruleRow(
            "ranges",
            "Page ranges",
            <input
              className="input fill"
              aria-label="Page ranges, one file each"
              placeholder={rangesHint(labels)}
              value={ranges}
              spellCheck={false}
              autoComplete="off"
              onChange={({ target }) => setRanges(target.value)}
            />,
          )}
          {ruleRow(
            "size",
            "File size",
            <>
              <NumberInput
                label="Largest file in MB"
                value={megabytes}
                least={0.01}
                most={1024}
                step="any"
                onChange={setMegabytes}
              />
              MB
            </>,
          )}
          {ruleRow("bookmarks", "Top-level bookmarks")}
          {ruleRow("discipline", "Discipline (from the title block)")}
        </fieldset>
        {/* Its own index may move the sheets: another split would leave out the last ones. */}
        {rule === "discipline" && isReady && (
          <DisciplinePanel key={version} typed={disciplines} onType={setDisciplines} onPlan={setPlan} />
        )}
        {rule === "ranges" && <ChosenSheets pages={typed.pages.map((page) => page + 1)} />}
        {ambiguous.length > 0 && <Notice tone="info" text={ambiguousText(ambiguous)} />}
        {rule !== "discipline" && (
          <Field label="File names">
            <Choice
              label="File names"
              value={naming}
              choices={[
                { value: "parts", label: "Part numbers" },
                { value: "bates", label: "Bates numbers" },
              ]}
              onChange={setNaming}
            />
          </Field>
        )}
        {rule !== "discipline" && naming === "bates" && <BatesFields value={bates} onChange={setBates} />}
        {!isSaved && (
          <SignedCheck
            guard={guard}
            label="This drawing is signed. Go ahead (the signatures will not be valid in the copy)"
          />
        )}
        {message ? (
          <Notice tone={message.ok ? "info" : "warn"} text={message.text} />
        ) : (
          rule !== "discipline" && <p className="quiet">Markups, form fields and bookmarks go with their pages.</p>
        )}
      </div>
    </DialogShell>
  );
}

/**
 * Each optional sentence brings its own leading space, so one that is left out leaves no gap. With
 * 2 oversize pages only `more` is filled, and with 0 neither is.
 */
function partsText({ parts, oversize }: SavedParts): string {
  const one = oversize === 1 ? " 1 page is larger than the size on its own." : "";
  const more = oversize > 1 ? ` ${oversize} pages are larger than the size on their own.` : "";
  return `Saved ${countText(parts, "file")} in one zip.${one}${more}`;
}

/**
 * Counts of 0 add no sentence. With 1 remote and 3 dropped links the text goes on with "1 link to
 * another file is kept by file name. 3 links to no page were dropped."
 */
function disciplinesText({ files, where, links: { remote, dropped } }: SavedDisciplines): string {
  const linkText = (count: number) => (count === 1 ? "1 link" : `${count} links`);
  const kept =
    remote > 0 ? ` ${linkText(remote)} to another file ${remote === 1 ? "is" : "are"} kept by file name.` : "";
  const lost = dropped > 0 ? ` ${linkText(dropped)} to no page ${dropped === 1 ? "was" : "were"} dropped.` : "";
  return `Saved ${countText(files, "file")} in ${where}.${kept}${lost}`;
}

/**
 * Shows a range in the drawing's own labels: A1, A2, A3 give "A1-A3, 4". With fewer than three
 * labels the last one ends the range, so A1, A2 give "A1-A2, 4".
 */
function rangesHint(labels: readonly string[]): string {
  return labels.length > 0 ? `${labels[0]}-${labels[2] ?? labels.at(-1)}, 4` : "1-3, 4, 5-9";
}

/**
 * Expects at least one item, which the dialog checks first. Items "2" and "3" give "2, 3: read as
 * page labels, not page numbers."
 */
function ambiguousText(items: readonly string[]): string {
  const [labels, numbers] = items.length === 1 ? ["label", "number"] : ["labels", "numbers"];
  return `${items.join(", ")}: read as page ${labels}, not page ${numbers}.`;
}
