/*
 * Lets people edit the one chosen field while a form is designed. The field is looked up by name
 * in the form's current model, and each finished input goes to changeField as a change of just
 * that property. The list of choices keeps a draft of its own, which is stored when the box is
 * left.
 */
import { useKeepWhenTypingEnds } from "@app/state/textEditing";
import { CheckRow } from "@app/widgets/field/choices";
import { Field } from "@app/widgets/field/Field";
import { TypedField } from "@app/widgets/field/TypedField";
import { Section } from "@app/widgets/Panel";
import { type FormField, hasFlag } from "@quorvel/forms/fields/model/formField";
import { useState } from "react";
import { useForms } from "../formsStore";
import { changeField } from "./designCommands";
import { useDesign } from "./designStore";

/** What the chosen field is like, while the form is designed. */
export function FieldProperties() {
  // With no field or several chosen this is null, and the panel shows nothing.
  const chosen = useDesign(({ isEditing, selected }) => (isEditing && selected.length === 1 ? selected[0] : null));
  const model = useForms((state) => state.model);
  const field = chosen === null ? null : model?.field(chosen);
  // Its name changes while people go on in the fields of this panel.
  return field ? <Properties key={field.widgets[0]?.id ?? field.name} field={field} /> : null;
}

/**
 * Blank input gives null rather than an empty name, and " Total " gives "Total".
 */
const asTyped = (text: string) => text.trim() || null;

function Properties({ field }: { readonly field: FormField }) {
  const { name, type, widgets } = field;
  const isChoice = type === "dropdown" || type === "list";
  // Each change names a single flag, so setting "Required" says nothing about "Read only".
  const flag = (label: string, flagName: "required" | "readOnly" | "multiline" | "multiSelect") => (
    <CheckRow
      label={label}
      value={hasFlag(field, flagName)}
      onChange={(isSet) => void changeField(name, { flags: { [flagName]: isSet } })}
    />
  );
  return (
    <Section title="Chosen field">
      <div className="properties">
        <Field label="Name">
          <TypedField
            label="Name"
            value={name}
            read={asTyped}
            onCommit={(text) => void changeField(name, { name: text })}
          />
        </Field>
        <Field label="Label">
          <TypedField
            label="Label"
            value={widgets[0]?.tooltip ?? ""}
            read={(text) => text.trim()}
            onCommit={(tooltip) => void changeField(name, { tooltip })}
          />
        </Field>
        {flag("Required", "required")}
        {flag("Read only", "readOnly")}
        {type === "text" && flag("Several lines", "multiline")}
        {type === "list" && flag("Several choices", "multiSelect")}
        {isChoice && <Options field={field} />}
        {type === "radio" && (
          <p className="quiet">
            The next radio button joins this group. To begin another, click beside the fields first.
          </p>
        )}
      </div>
    </Section>
  );
}

/**
 * The draft is null until something is typed, and until then the box shows the model's options.
 */
function Options({ field: { name, options } }: { readonly field: FormField }) {
  const known = options.map(({ display }) => display).join("\n");
  const [typed, setTyped] = useState<string | null>(null);
  const store = () => {
    // Lines are trimmed, empty ones fall away because flatMap drops an empty array, and the Set
    // keeps the first of equal lines: "Red", " Blue ", "" and "Red" become "Red" and "Blue".
    const lines = new Set((typed ?? known).split("\n").flatMap((line) => line.trim() || []));
    // Typing that ends in the same list leaves no step to undo.
    if ([...lines].join("\n") !== known) void changeField(name, { options: [...lines] });
  };
  useKeepWhenTypingEnds(typed !== null, store);
  return (
    <Field label="Choices, one on each line">
      <textarea
        className="input"
        rows={5}
        value={typed ?? known}
        spellCheck={false}
        onChange={({ target }) => setTyped(target.value)}
        onBlur={() => {
          // Merely passing through the box stores nothing. Known options may hold equal lines,
          // which store would merge and so take for a change.
          if (typed !== null) store();
          setTyped(null);
        }}
      />
    </Field>
  );
}
