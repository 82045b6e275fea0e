/*
 * Lists the fields of the open form with their values and points out what still needs the person.
 * The model comes from the forms store, and on each render the panel derives from it the listed
 * fields, the required ones still empty and the totals that no longer fit. The search narrows only
 * the list: the count and the notices go by all listed fields. Rows and the notice about empty
 * fields lead to a field through reachField.
 */
import "./fieldPanel.css";
import type { IconName } from "@app/model/tool-registry/icons";
import { useAppStore } from "@app/state/app-store/useAppStore";
import { showRightPanel } from "@app/state/sidePanels";
import { BarButton } from "@app/widgets/bar-controls/BarButton";
import { classNames } from "@app/widgets/classNames";
import { SearchField } from "@app/widgets/field/choices";
import { Icon } from "@app/widgets/Icon";
import { Empty, Notice } from "@app/widgets/notices";
import { PanelHead } from "@app/widgets/Panel";
import { chosenOf, type FieldKind, type FormField, hasFlag, isFillable } from "@quorvel/forms/fields/model/formField";
import { useState } from "react";
import { FieldProperties } from "./design/FieldProperties";
import { useForms } from "./formsStore";
import { reachField, resetForm, updateTotals } from "./openForm";

/**
 * The record has to cover each kind, so button has an icon here although the panel lists no
 * buttons.
 */
const KIND_ICONS: Readonly<Record<FieldKind, IconName>> = {
  text: "fieldText",
  checkbox: "fieldCheck",
  radio: "dot",
  dropdown: "fieldDropdown",
  list: "fieldList",
  button: "rectangle",
  signature: "signature",
};

/** The fields of the form with what they hold, by page. A click goes to the field. */
export function FieldPanel() {
  const model = useForms((state) => state.model);
  useForms(({ version }) => version); // the model itself stays the same object
  const isReady = useAppStore(({ doc }) => doc.phase === "ready");
  const [query, setQuery] = useState("");
  // Fields without a widget are dropped because the search below and FieldRow read the first
  // widget unchecked; an empty list would throw there.
  const fields = (model?.fields ?? []).filter(({ type, widgets }) => type !== "button" && widgets.length > 0);
  const missing = fields.filter(isMissing);
  const oldTotals = model?.oldTotals ?? [];
  const wanted = query.trim().toLowerCase();
  // A blank query finds every field. Name and tooltip are searched as one text, so "cost" finds a
  // field named "sum1" with the tooltip "Total cost".
  const found = fields.filter(({ name, widgets: [{ tooltip = "" }] }) =>
    `${name} ${tooltip}`.toLowerCase().includes(wanted),
  );
  return (
    <section className="panel field-panel" aria-label="Form fields">
      <PanelHead title="Form fields" count={fields.length} onClose={() => showRightPanel(null)}>
        <BarButton
          icon="eraser"
          label="Clear the form"
          disabled={!fields.some((field) => isFillable(field) && chosenOf(field).length > 0)}
          onClick={() => resetForm()}
        />
      </PanelHead>
      {fields.length > 0 && (
        <div className="find">
          <SearchField label="Find a field" placeholder="Find a field" value={query} onChange={setQuery} />
        </div>
      )}
      {missing.length > 0 && (
        <Notice
          tone="info"
          text={missing.length === 1 ? "1 required field is empty." : `${missing.length} required fields are empty.`}
          action={{ label: "Go to it", run: () => reachField(missing[0].name) }}
        />
      )}
      {model && model.uncalculated.length > 0 && (
        <Notice tone="warn" text="Some fields are worked out by scripts, which are not run. Fill them in yourself." />
      )}
      {oldTotals.length > 0 && (
        <Notice
          tone="warn"
          text={`No longer fits the other fields: ${oldTotals.join(", ")}.`}
          action={{ label: "Work out", run: updateTotals }}
        />
      )}
      <FieldProperties />
      <div className="body">
        {fields.length === 0 ? (
          <Empty text={emptyText(isReady, model !== null)} />
        ) : (
          <ul aria-label="Fields">
            {found.map((field) => (
              <FieldRow
                key={field.name}
                field={field}
                shown={model?.displayValue(field.name) ?? ""}
                fault={model?.faultOf(field.name) ?? null}
              />
            ))}
          </ul>
        )}
      </div>
    </section>
  );
}

/**
 * A form whose only fields are buttons or have no widget also counts as having no form fields.
 * While a drawing is ready but its model is still null, the fields are said to be loading.
 */
function emptyText(isReady: boolean, isRead: boolean): string {
  if (!isReady) return "Open a drawing to see its form fields.";
  return isRead ? "This drawing has no form fields." : "Loading fields...";
}

/**
 * A required field that can't be filled in doesn't count, so the notice doesn't send the person to
 * one they couldn't complete.
 */
function isMissing(field: FormField): boolean {
  return hasFlag(field, "required") && isFillable(field) && chosenOf(field).length === 0;
}

interface FieldRowProps {
  readonly field: FormField;
  readonly shown: string;
  /** What the field takes, where it holds something else. */
  readonly fault: string | null;
}

function FieldRow({ field, shown, fault }: FieldRowProps) {
  const isCurrent = useForms(({ current }) => current === field.name);
  // A field with several widgets goes by its first one. Pages count from zero, so page 2 is shown
  // as 3.
  const [{ page, tooltip }] = field.widgets;
  return (
    <li>
      <button type="button" aria-current={isCurrent} title={fault ?? field.name} onClick={() => reachField(field.name)}>
        <Icon name={KIND_ICONS[field.type]} />
        <span className="cut">{tooltip || field.name}</span>
        <span className="count">{page + 1}</span>
        <span className={classNames("cut", "quiet", (isMissing(field) || fault) && "missing")}>
          {isMissing(field) ? "Required" : shown}
        </span>
      </button>
    </li>
  );
}
