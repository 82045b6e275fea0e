/*
 * Reads the sheets of the drawing in front, groups them by the letters of their numbers, and shows
 * the coming files for correction. Typed text comes from the parent and goes back through onType,
 * while the sheets that were read and the moves of single pages live here. A change to any of
 * these regroups the sheets and sends a new plan to the parent through onPlan. The parent gets
 * null while there is no complete reading, and when the panel goes away.
 */
import "./disciplines.css";
import { drawingBaseName } from "@app/drawings/exporting/downloads";
import { disciplineFileNames } from "@app/model/drawing-set/sheet-index/disciplineFileNames";
import {
  type DisciplineGroup,
  groupByDiscipline,
  parseDisciplinePrefixes,
  type Sheet,
} from "@app/model/drawing-set/sheet-index/disciplines";
import { defaultDisciplines, disciplineTableText } from "@app/model/sheets/sheetNumbers";
import { countText } from "@app/model/wording";
import { engineInFront } from "@app/state/engine-access/adapterAccess";
import { CheckRow, Choice } from "@app/widgets/field/choices";
import { Field } from "@app/widgets/field/Field";
import { Notice, Progress } from "@app/widgets/notices";
import { useEscape } from "@app/widgets/popup/escape";
import type { PageNumber } from "@quorvel/core/pageCounting";
import { formatPageRange } from "@quorvel/editing/pages/sequence/pageRanges";
import { useEffect, useMemo, useState } from "react";
import { readSheets } from "./readSheets";
import type { DisciplinePlan } from "./saveByDiscipline";

/** What people have typed. It holds for the sheets as they are after the next change of pages, too. */
export interface TypedDisciplines extends Pick<DisciplinePlan, "renames" | "indexPage"> {
  /** Sheet letters and disciplines, one per line. */
  readonly table: string;
}

/**
 * What the typed state starts with. The panel doesn't keep that state itself, so the owner has to
 * hold it and pass it back in.
 */
export const FIRST_DISCIPLINES: TypedDisciplines = {
  table: disciplineTableText(defaultDisciplines),
  renames: new Map(),
  indexPage: true,
};

interface DisciplinePanelProps {
  readonly typed: TypedDisciplines;
  readonly onType: (typed: TypedDisciplines) => void;
  /** Null until there is something to split. */
  readonly onPlan: (plan: DisciplinePlan | null) => void;
}

/**
 * Setting this to "reading" is what starts a run, as the effect below depends on it. Leaving
 * "reading" ends the run.
 */
type Reading = "reading" | "read" | "failed" | "cancelled";

const MAX_TABLE = 4000;
const MAX_NAME = 80;
const SHOWN_LINES = 3;
/**
 * Offered next to the disciplines, so that a sheet can be taken out of them again. Its value goes
 * into the moves as a group key, just as a prefix does.
 */
const UNSORTED = { value: "?", label: "Unsorted" };

/** Sorts the sheets of the drawing in front by discipline, and lets people correct that. */
export function DisciplinePanel({ typed, onType, onPlan }: DisciplinePanelProps) {
  const { table, renames, indexPage } = typed;
  const [reading, setReading] = useState<Reading>("reading");
  const [progress, setProgress] = useState<{ readonly done: number; readonly total: number } | null>(null);
  const [sheets, setSheets] = useState<readonly Sheet[]>([]);
  const [moves, setMoves] = useState<DisciplinePlan["moves"]>(new Map());
  const [insertInSet, setInsertInSet] = useState(false);

  useEffect(() => {
    // The effect also runs on the way to "read", "failed" and "cancelled", where there is nothing
    // to start.
    if (reading !== "reading") return;
    // Belongs to this one run. The cleanup sets it to false, which makes readSheets return null at
    // its next page and keeps late results out of the state.
    let isWanted = true;
    const read = async () => {
      const engine = engineInFront();
      const found = await readSheets(await engine.savePlainPdf(), engine, {
        isWanted: () => isWanted,
        onProgress: (done, total) => isWanted && setProgress({ done, total }),
      });
      // Null means that the run was given up. The state then belongs to whatever came after it.
      if (!isWanted || !found) return;
      setSheets(found);
      setReading("read");
    };
    read().catch(() => isWanted && setReading("failed"));
    return () => {
      isWanted = false;
    };
  }, [reading]);
  const cancel = () => {
    // The change of state triggers the cleanup of the effect, and that is what stops the reading.
    // The progress is cleared so that "Read again" doesn't begin with the old count.
    setReading("cancelled");
    setProgress(null);
  };
  useEscape(reading === "reading", cancel);

  const { prefixes, unused } = useMemo(() => parseDisciplinePrefixes(table), [table]);
  // A table without a single usable line falls back to the defaults, so clearing the text box
  // doesn't leave the sheets without disciplines to go to.
  const rows = prefixes.length > 0 ? prefixes : defaultDisciplines;
  const groups = useMemo(() => groupByDiscipline(sheets, rows, moves), [sheets, rows, moves]);
  const isReady = reading === "read" && groups.length > 0;
  useEffect(() => {
    // The cleanup takes the old plan back before a new one is given, and on unmount. As onPlan is
    // a dependency, the parent should pass a function that stays the same between renders, or this
    // runs after each of them.
    onPlan(isReady ? { sheets, rows, moves, renames, indexPage, insertInSet } : null);
    return () => onPlan(null);
  }, [onPlan, isReady, sheets, rows, moves, renames, indexPage, insertInSet]);

  if (reading === "failed") return <Notice tone="error" text="The sheets could not be read." />;
  if (reading === "cancelled") {
    const again = { label: "Read again", run: () => setReading("reading") };
    return <Notice tone="info" text="Reading was cancelled and nothing was saved." action={again} />;
  }
  if (reading === "reading") {
    const text = progress ? `${progress.done} of ${countText(progress.total, "page")} read` : "Reading sheets";
    return <Progress label="Pages read" done={progress?.done} total={progress?.total} text={text} onCancel={cancel} />;
  }
  // The names stand in the order of the groups and are looked up by index below. A typed name is
  // shown as it was typed, so the text field doesn't change under the cursor.
  const names = disciplineFileNames(drawingBaseName(), groups, renames);
  // The hint stays short: of five lines that were not used, it names the first three.
  const listed = unused.slice(0, SHOWN_LINES).join(", ");
  return (
    <>
      <Field
        label="Sheet letters and disciplines, one per line"
        hint={unused.length > 0 ? `Not used: ${listed}` : undefined}
      >
        <textarea
          className="input"
          aria-label="Disciplines by sheet letters"
          rows={4}
          maxLength={MAX_TABLE}
          spellCheck={false}
          value={table}
          onChange={({ target }) => onType({ ...typed, table: target.value })}
        />
      </Field>
      <div className="disciplines">
        {groups.map((group, index) => (
          <DisciplineFile
            key={group.key}
            group={group}
            sheets={sheets}
            name={renames.get(group.key) ?? names[index].replace(/\.pdf$/, "")}
            choices={[...rows.map(({ prefix, name }) => ({ value: prefix, label: name })), UNSORTED]}
            onRename={(name) => onType({ ...typed, renames: new Map(renames).set(group.key, name) })}
            onMove={(page, key) => setMoves(new Map(moves).set(page, key))}
          />
        ))}
      </div>
      <div>
        <CheckRow
          label="Also write the sheet index as a page (the CSV is always included)"
          value={indexPage}
          onChange={(isWanted) => onType({ ...typed, indexPage: isWanted })}
        />
        <CheckRow label="Add the index page at the start of this set" value={insertInSet} onChange={setInsertInSet} />
      </div>
      <p className="quiet">
        A link to a sheet in another file stays a link to that file by its name, so keep the files in one folder.
        Markups, bookmarks and page labels go with their sheets.
      </p>
    </>
  );
}

interface DisciplineFileProps {
  readonly group: DisciplineGroup;
  readonly sheets: readonly Sheet[];
  /** Of the file, without its ending. */
  readonly name: string;
  readonly choices: readonly { readonly value: string; readonly label: string }[];
  readonly onRename: (name: string) => void;
  readonly onMove: (page: PageNumber, key: string) => void;
}

/**
 * Shows one coming file with its sheets and keeps no state. Choosing another group for a page
 * changes the moves in the panel, and the regrouping then draws that page in the other section.
 */
function DisciplineFile({ group, sheets, name, choices, onRename, onMove }: DisciplineFileProps) {
  // Pages count from 1 here, while formatPageRange is given indices from 0: pages 3 and 4 go in as
  // 2 and 3.
  const pages = formatPageRange(group.pages.map((page) => page - 1));
  const where = `${group.pages.length === 1 ? "page" : "pages"} ${pages}`;
  return (
    <section aria-label={group.name}>
      <h3>{group.name}</h3>
      <span className="quiet">{`${countText(group.pages.length, "sheet")}, ${where}`}</span>
      <div className="line">
        <input
          className="input fill"
          aria-label={`File name for ${group.name}`}
          maxLength={MAX_NAME}
          value={name}
          autoComplete="off"
          onChange={({ target }) => onRename(target.value)}
        />
        .pdf
      </div>
      <ul className="files">
        {group.pages.map((page) => {
          // Relies on readSheets giving one entry per page in page order, so page 5 is at index 4.
          // A missing entry shows as a sheet without number and title.
          const { number = "", title = "" } = sheets[page - 1] ?? {};
          return (
            <li key={page}>
              <span>{number || "No number"}</span>
              <span className="fill cut" title={title}>
                {title || `Page ${page}`}
              </span>
              <Choice
                small
                label={`Group for page ${page}`}
                value={group.key}
                choices={choices}
                onChange={(key) => onMove(page, key)}
              />
            </li>
          );
        })}
      </ul>
    </section>
  );
}
