/*
 * Draws the toolbar button and popup in which a drawing's custom columns and constants are listed,
 * added and removed. The sections get the current definitions as props and hand a changed copy of
 * the whole set to onChange, so nothing is edited in place. Removing a column goes another way: it
 * reads and writes the column definitions directly, because its undo and redo may run long after
 * the props are stale. Half-typed input lives in stores outside the components, since closing the
 * popup unmounts the sections. Units of the page in view are stored with a new formula column and
 * later compared with what the page lists.
 */
import { takeMarkupsAlong } from "@app/drawings/undo-timeline/takenAlong";
import { recordCustomSteps } from "@app/drawings/undo-timeline/timeline";
import { offerUndo } from "@app/drawings/undo-timeline/undoing";
import { clearColumn, formulaVariables, newListId } from "@app/markuplist/table-model/customColumns";
import { validateColumn, validateConstant } from "@app/model/custom-columns/columnChecks";
import {
  COLUMN_LIMITS,
  type ColumnKind,
  type ColumnStore,
  type CustomColumn,
  columnKinds,
} from "@app/model/custom-columns/columnTypes";
import { checkFormula } from "@app/model/custom-columns/formula/check";
import { unitApart } from "@app/model/custom-columns/formula/formulaSources";
import { chosenLabelUnits, listedUnits } from "@app/model/measuring/quantity-units/labelUnits";
import { uniqueName } from "@app/model/uniqueName";
import { useAppStore } from "@app/state/app-store/useAppStore";
import { frontDrawing } from "@app/state/drawing/front";
import { storeInFront } from "@app/state/engine-access/adapterAccess";
import { liveSessionHooks } from "@app/state/engine-access/hooks/commandHooks";
import { currentColumnDefs, setColumnDefs } from "@app/state/panel-stores/columnDefs";
import { isFrontShared } from "@app/state/reviewFolder";
import { Store } from "@app/state/store";
import { useStore } from "@app/state/useStore";
import { BarButton } from "@app/widgets/bar-controls/BarButton";
import { Button } from "@app/widgets/button/Button";
import { Choice } from "@app/widgets/field/choices";
import { Form } from "@app/widgets/field/Form";
import { useLayoutEffect, useRef, useState } from "react";
import { BesideTablePopup, usePopupToggle } from "../toolbar/BesideTablePopup";
import { measuredText } from "./CustomColumnHeading";

/**
 * Takes and returns the whole set, so a caller of onChange must spread defs first: leaving that
 * out would drop the columns, constants or filters it did not mean to touch.
 */
interface ColumnDefsProps {
  readonly defs: ColumnStore;
  readonly onChange: (defs: ColumnStore) => void;
}

/**
 * Object.keys is typed as plain strings, hence the cast. The choices stand in the order in which
 * columnKinds lists its keys.
 */
const KINDS = (Object.keys(columnKinds) as ColumnKind[]).map((kind) => ({ value: kind, label: columnKinds[kind] }));

/**
 * The sections are mounted only while the popup is open. Their local state, such as an error
 * message, starts afresh at each opening, while the drafts in newColumn and newConstant are still
 * there.
 */
export function CustomColumnsMenu(props: ColumnDefsProps) {
  const { anchor, isOpen, setIsOpen } = usePopupToggle();
  return (
    <>
      <BarButton ref={anchor} icon="columns" label="Custom columns" opens={isOpen} onClick={() => setIsOpen(!isOpen)} />
      {isOpen && (
        <BesideTablePopup anchor={anchor} label="Custom columns" onClose={() => setIsOpen(false)}>
          <ColumnsSection {...props} />
          <NewColumnSection {...props} />
          <ConstantsSection {...props} />
        </BesideTablePopup>
      )}
    </>
  );
}

/**
 * What markups say in a column goes with it: prices that were removed are in no file that is sent. Undo brings all back. Those
 * with whom the person works on the drawing have columns of their own, and keep the values.
 */
function removeColumn(column: CustomColumn): void {
  // The place is taken before the removal, so that undo can put the column back where it stood: of
  // A, B and C, removing B keeps 1, and putting it back gives A, B, C again.
  const place = currentColumnDefs().columns.findIndex(({ id }) => id === column.id);
  // Reads the definitions anew at each call. Undo and redo run later, and a copy kept from the
  // time of the removal would wipe out columns, constants or filters changed in between.
  const change = (changed: (columns: readonly CustomColumn[]) => readonly CustomColumn[]) => {
    const defs = currentColumnDefs();
    setColumnDefs({ ...defs, columns: changed(defs.columns) });
  };
  // Goes by id and not by object, since the column may have been replaced by a changed copy by the
  // time of a redo. Filtering for an id that is already gone changes nothing.
  const remove = () => change((columns) => columns.filter(({ id }) => id !== column.id));
  const putBack = () =>
    change((columns) => {
      // Returning the same list keeps the column that is there now, and avoids two columns with
      // one id.
      if (columns.some(({ id }) => id === column.id)) return columns; // somebody's markups have brought it along
      // Another column may have taken the name since the removal. The names are lowered so that
      // "Rate" and "rate" count as the same when uniqueName looks for a free one.
      const taken = new Set(columns.map(({ name }) => name.toLowerCase()));
      // If the list has become shorter than the old place, toSpliced puts the column at the end:
      // place 3 in a list of one gives index 1.
      return columns.toSpliced(place, 0, { ...column, name: uniqueName(column.name, taken) });
    });
  // The definition goes before the values are cleared, and also when no drawing is open. In that
  // case the function ends here, with no step recorded and no undo offered.
  remove();
  const drawing = frontDrawing();
  if (!drawing) return;
  const store = storeInFront();
  // Both ways of working together count: a front drawing that is shared, and a live session that
  // answers for this drawing. savingOf is an optional hook, so without it only the first one
  // decides.
  const isShared = isFrontShared() || Boolean(liveSessionHooks.savingOf?.(drawing));
  // The clearing runs inside takeMarkupsAlong, which hands back the undo and redo for the markups'
  // side. In a shared drawing the callback changes nothing, but the same pair is still used below.
  const values = takeMarkupsAlong("columns", () => {
    if (store && !isShared) clearColumn(store, column.id);
  });
  // The definition comes back before the values, so that they have a column to belong to again.
  const undo = () => {
    putBack();
    values.undo();
  };
  // Keeps the order of the first removal: definition first, then values.
  const redo = () => {
    remove();
    values.redo();
  };
  // Definition and values are one step on the timeline, so that a single undo brings back both.
  recordCustomSteps([{ what: "Remove column", undo, redo }]);
  offerUndo(`Removed the column ${column.name}.`);
}

/**
 * Lists the columns, and offers to recount those whose units differ from the ones the page in view
 * lists now. It draws nothing when there are no columns, not even the heading.
 */
function ColumnsSection({ defs, onChange }: ColumnDefsProps) {
  const listed = useListedUnits();
  const markups = useAppStore((state) => state.markups);
  if (defs.columns.length === 0) return null;
  // Replaces the units kept with one column by those listed now. The column is found by identity,
  // which works because the button hands over an object from the same defs that are mapped here.
  // The formula stays as it is.
  const countAsListed = (changed: CustomColumn) => {
    const columns = defs.columns.map((column) => (column === changed ? { ...column, measuredIn: listed } : column));
    onChange({ ...defs, columns });
  };
  return (
    <section>
      <h3>Columns</h3>
      <ul>
        {defs.columns.map((column) => {
          const { id, name, type, measuredIn } = column;
          // The lists are compared by content, since two arrays with the same units are different
          // objects: ["m", "m²"] becomes "m,m²" on both sides. Two missing lists also count as
          // equal. Only when they differ is unitApart asked, and only a unit it returns brings up
          // the label "in" that unit and the button to recount.
          const unit = listed?.join() === measuredIn?.join() ? null : unitApart(column, markups);
          return (
            <li key={id}>
              <span className="cut fill" title={type === "formula" ? `${name}\n${measuredText(measuredIn)}` : name}>
                {name}
              </span>
              <span className="quiet">{unit ? `${columnKinds[type]} in ${unit}` : columnKinds[type]}</span>
              {unit && (
                <Button
                  help={`${measuredText(measuredIn)}: rates for these need that. Others are wrong.`}
                  onClick={() => countAsListed(column)}
                >
                  Count in {listed?.[0] ?? "scale units"}
                </Button>
              )}
              <BarButton
                small
                icon="trash"
                label={`Remove ${name}`}
                help="Remove"
                onClick={() => removeColumn(column)}
              />
            </li>
          );
        })}
      </ul>
    </section>
  );
}

/** Half a column: it stays when a press beside the popup closes it. */
const newColumn = new Store<{ name: string; kind: ColumnKind; detail: string }>({ name: "", kind: "text", detail: "" });

/**
 * Holds the form for a new column. One detail text serves both as the list of choices and as the
 * formula, so changing the kind between those two carries over what was typed.
 */
function NewColumnSection({ defs, onChange }: ColumnDefsProps) {
  const { name, kind, detail } = useStore(newColumn, (state) => state);
  const [error, setError] = useState("");
  // The id of the column added last. Its change sets off the scrolling below; while it is empty
  // nothing is looked up.
  const [addedId, setAddedId] = useState("");
  const measuredIn = useListedUnits();
  // The new column may stand out of sight.
  useLayoutEffect(() => {
    // The id is escaped because it stands inside a quoted selector. If the table has no such
    // heading, the lookup gives null and nothing scrolls.
    const heading = addedId && document.querySelector(`.markup-list th[data-column="${CSS.escape(addedId)}"]`);
    if (heading) heading.scrollIntoView({ block: "nearest", inline: "nearest" });
  }, [addedId]);

  // Checks the draft against the existing columns and constants, then adds it at the end. When it
  // is refused, the reason is shown and the draft stays for correction. A success also clears an
  // earlier error.
  const add = () => {
    const made = validateColumn(defs.columns, name, kind, detail, newListId("c"), defs.constants);
    setError(made.ok ? "" : made.reason);
    if (!made.ok) return;
    // Only formulas measure, so only they keep the units. These are the units of the page in view
    // at this moment, and a later change of page or scale does not alter them.
    const column = kind === "formula" ? { ...made.column, measuredIn } : made.column;
    onChange({ ...defs, columns: [...defs.columns, column] });
    // Set after onChange has handed on the column, because the effect needs the new heading to be
    // in the table when it runs.
    setAddedId(made.column.id);
    // The kind is left out and so stays chosen, which helps when several columns of one kind are
    // added in a row.
    newColumn.set({ name: "", detail: "" });
  };
  return (
    <section>
      <h3>Add a column</h3>
      <Form onSubmit={add}>
        <input
          className="input"
          aria-label="Column name"
          placeholder="Name"
          maxLength={COLUMN_LIMITS.name}
          autoComplete="off"
          value={name}
          onChange={({ target }) => newColumn.set({ name: target.value })}
        />
        <Choice
          label="Column kind"
          value={kind}
          choices={KINDS}
          onChange={(chosen) => newColumn.set({ kind: chosen })}
        />
        {kind === "choice" && (
          <input
            className="input whole"
            aria-label="Choices"
            placeholder="Choices, separated by commas"
            maxLength={COLUMN_LIMITS.formula}
            autoComplete="off"
            value={detail}
            onChange={({ target }) => newColumn.set({ detail: target.value })}
          />
        )}
        {kind === "formula" && (
          <>
            <FormulaField
              defs={defs}
              columnName={name}
              formula={detail}
              onChange={(formula) => newColumn.set({ detail: formula })}
            />
            <p className="quiet whole">{measuredText(measuredIn)}</p>
          </>
        )}
        {error && (
          <p className="error whole" role="alert">
            {error}
          </p>
        )}
        <Button submits>Add</Button>
      </Form>
    </section>
  );
}

/** Those of the sheet in view: people type their rates for what they see there. None before it has a scale. */
function useListedUnits(): readonly string[] | undefined {
  // The units come from the measuring settings together with the scale of the page in view. A page
  // without a scale has no world unit, yet units the person chose are enough to give a list.
  const measure = useAppStore((state) => state.measure);
  const worldUnit = useAppStore(({ scales, page }) => scales[page]?.worldUnit);
  if (!worldUnit && !measure.unitsChosen) return undefined;
  // The false is only a default for settings that lack unitsChosen: measure is spread after it, so
  // a value in there wins.
  return listedUnits(chosenLabelUnits({ unitsChosen: false, ...measure }, worldUnit), worldUnit);
}

/**
 * The text belongs to the parent. The field reports each change and shows it once it comes back as
 * formula.
 */
interface FormulaFieldProps {
  readonly defs: ColumnStore;
  readonly columnName: string;
  readonly formula: string;
  readonly onChange: (formula: string) => void;
}

/**
 * Stands in for the id of the column being typed, which gets its real one only when it is added.
 */
const NEW_ID = "new";

/**
 * A formula input with its check and a row of chips that insert variables at the caret. The check
 * is only a hint while typing; adding the column validates it again.
 */
function FormulaField({ defs, columnName, formula, onChange }: FormulaFieldProps) {
  const field = useRef<HTMLInputElement>(null);
  // Where the caret belongs after an insertion, or null when the browser's own place is right.
  const caret = useRef<number | null>(null);
  // Setting the value of an input from code moves the caret to its end, so it is put back after
  // the render that shows the new text. The effect runs after each render and clears the place at
  // once, or later typing would be thrown back to it.
  useLayoutEffect(() => {
    if (caret.current !== null) field.current?.setSelectionRange(caret.current, caret.current);
    caret.current = null;
  });
  // The unfinished column is checked as if it were already in the list, under NEW_ID, so that the
  // check knows which column the formula belongs to. It needs some name even while the name field
  // is blank.
  const own = { id: NEW_ID, name: columnName.trim() || "New column", type: "formula", formula } as const;
  // A blank formula shows no problem, so the hint does not appear before anything is typed.
  const problem = formula.trim() ? checkFormula(formula, [...defs.columns, own], defs.constants, NEW_ID) : null;

  // Replaces the selection, or inserts at the caret when nothing is selected. With "2 * " and the
  // caret at 4, inserting "{Rate}" gives "2 * {Rate}" and a caret at 4 + 6 = 10.
  const insert = (text: string) => {
    const { selectionStart, selectionEnd } = field.current!;
    // The input is drawn together with the chips, so it exists whenever one is pressed. Without a
    // known selection the text goes to the end.
    const before = formula.slice(0, selectionStart ?? formula.length);
    const after = formula.slice(selectionEnd ?? formula.length);
    // maxLength limits only what a person types, not values set from code, so the limit is applied
    // here too. What is too long is cut from the end.
    const next = `${before}${text}${after}`.slice(0, COLUMN_LIMITS.formula);
    // The cut may have taken part of the inserted text, so the caret must not go past the end of
    // what is left.
    caret.current = Math.min(before.length + text.length, next.length);
    onChange(next);
  };
  return (
    <>
      <input
        ref={field}
        className="input whole"
        aria-label="Formula"
        placeholder="ROUND({Measured} * {Rate}, 2)"
        maxLength={COLUMN_LIMITS.formula}
        spellCheck={false}
        autoComplete="off"
        value={formula}
        onChange={({ target }) => onChange(target.value)}
      />
      {problem && (
        <p className="quiet whole" role="status">
          {problem.reason}
        </p>
      )}
      <div className="chips whole">
        {formulaVariables(defs).map(({ label, insert: text, group }) => (
          <button
            key={`${group} ${label}`}
            type="button"
            className="chip"
            title={group}
            aria-label={`Insert ${label}`}
            // The formula keeps the focus and its caret.
            onPointerDown={(event) => event.preventDefault()}
            onMouseDown={(event) => event.preventDefault()}
            onClick={() => insert(text)}
          >
            {label}
          </button>
        ))}
      </div>
    </>
  );
}

/**
 * Keeps a half-typed constant while the popup is closed, as newColumn does for a column. The value
 * stays text until it is validated.
 */
const newConstant = new Store({ name: "", value: "" });

/**
 * Lists the constants and adds new ones. Here removal goes through onChange and records no undo
 * step, unlike that of a column.
 */
function ConstantsSection({ defs, onChange }: ColumnDefsProps) {
  const { name, value } = useStore(newConstant, (state) => state);
  const [error, setError] = useState("");
  // The name is trimmed before the check, and the value is handed over as typed. As with columns,
  // a refusal keeps both fields and shows the reason.
  const add = () => {
    const made = validateConstant(defs.constants, name.trim(), value);
    setError(made.ok ? "" : made.reason);
    if (!made.ok) return;
    onChange({ ...defs, constants: [...defs.constants, made.constant] });
    newConstant.set({ name: "", value: "" });
  };
  return (
    <section>
      <h3>Constants</h3>
      <ul>
        {defs.constants.map((constant) => (
          <li key={constant.name}>
            <span className="cut fill">{constant.name}</span>
            <span className="quiet">{constant.value}</span>
            <BarButton
              small
              icon="trash"
              label={`Remove constant ${constant.name}`}
              help="Remove"
              onClick={() => onChange({ ...defs, constants: defs.constants.filter((other) => other !== constant) })}
            />
          </li>
        ))}
      </ul>
      <Form onSubmit={add}>
        <input
          className="input"
          aria-label="Constant name"
          placeholder="Name"
          maxLength={COLUMN_LIMITS.constantName}
          spellCheck={false}
          autoComplete="off"
          value={name}
          onChange={({ target }) => newConstant.set({ name: target.value })}
        />
        <input
          className="input"
          aria-label="Constant value"
          placeholder="Value"
          inputMode="decimal"
          autoComplete="off"
          value={value}
          onChange={({ target }) => newConstant.set({ value: target.value })}
        />
        {error && (
          <p className="error whole" role="alert">
            {error}
          </p>
        )}
        <Button submits>Add constant</Button>
      </Form>
    </section>
  );
}
