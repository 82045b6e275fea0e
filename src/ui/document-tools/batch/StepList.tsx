/*
 * Shows the steps of an action as an ordered list that can be edited, and reports each edit as a
 * whole new array through onChange. It keeps no copy, so a change shows only once the parent
 * passes the new steps back. Edits copy what they change and leave the given array and its steps
 * as they were. StepOption chooses the input by the type of the field, and its value travels up
 * through the row into the options of that step.
 */
import { ACTION_LIMITS } from "@app/commands/document-tools/action-lists/checkAction";
import {
  type BatchStep,
  newStep,
  STEP_TOOLS,
  type StepField,
  type StepValue,
  toolByKind,
} from "@app/commands/document-tools/steps/stepTools";
import { BarButton } from "@app/widgets/bar-controls/BarButton";
import { onFirstClick } from "@app/widgets/button/onFirstClick";
import { CheckRow, Choice } from "@app/widgets/field/choices";
import { Field } from "@app/widgets/field/Field";
import { MenuButton } from "@app/widgets/menu/MenuButton";
import { NumberInput } from "../NumberInput";

interface StepListProps {
  readonly steps: readonly BatchStep[];
  readonly disabled: boolean;
  readonly onChange: (steps: readonly BatchStep[]) => void;
  readonly onMessage: (message: string) => void;
}

/**
 * Holds back typing in a text option. A longer value that is already set is still shown, since
 * maxLength limits just what the person enters.
 */
const MAX_TEXT = 500;

/** The steps of an action in their order, each with its options. */
export function StepList({ steps, disabled, onChange, onMessage }: StepListProps) {
  // The first splice takes the step out and the second puts it into the shortened list, so "to" is
  // its final index. With [A, B, C], move(0, 1) makes [B, C] and then [B, A, C]. toSpliced copies,
  // so steps[from] still reads the step from the untouched array.
  const move = (from: number, to: number) => onChange(steps.toSpliced(from, 1).toSpliced(to, 0, steps[from]));
  const add = (kind: string) => {
    const tool = toolByKind(kind);
    if (!tool) return;
    // A full list is left as it is and the reason goes to the parent. The limit itself is allowed:
    // the last step that fits is added when the list is one short of it.
    if (steps.length >= ACTION_LIMITS.steps) onMessage(`At most ${ACTION_LIMITS.steps} steps`);
    else onChange([...steps, newStep(tool)]);
  };
  return (
    <>
      {steps.length > 0 && (
        <ol className="steps" aria-label="Steps">
          {steps.map((step, index) => {
            // Each step must be of a kind that toolByKind knows, as label and fields are taken
            // from its result without a test.
            const { label, fields } = toolByKind(step.kind)!;
            const number = index + 1;
            return (
              // biome-ignore lint/suspicious/noArrayIndexKey: the same step may be there twice, and its fields show what it holds
              <li key={index}>
                <div className="line">
                  <strong className="fill">{`${number}. ${label}`}</strong>
                  <BarButton
                    small
                    icon="up"
                    label={`Move step ${number} up`}
                    disabled={disabled || index === 0}
                    onClick={onFirstClick(() => move(index, index - 1))}
                  />
                  <BarButton
                    small
                    icon="down"
                    label={`Move step ${number} down`}
                    disabled={disabled || index === steps.length - 1}
                    onClick={onFirstClick(() => move(index, index + 1))}
                  />
                  <BarButton
                    small
                    icon="close"
                    label={`Remove step ${number}`}
                    disabled={disabled}
                    onClick={onFirstClick(() => onChange(steps.toSpliced(index, 1)))}
                  />
                </div>
                <div className="options">
                  {fields.map((field) => (
                    <StepOption
                      key={field.key}
                      field={field}
                      value={step.options[field.key]}
                      disabled={disabled}
                      onChange={(value) => {
                        // Just the option of this field is replaced; the step's other options are
                        // carried over, and the steps around it stay the same objects.
                        const options = { ...step.options, [field.key]: value };
                        onChange(steps.with(index, { ...step, options }));
                      }}
                    />
                  ))}
                </div>
              </li>
            );
          })}
        </ol>
      )}
      {/* No list field: with the arrow keys that would add a step for each that is passed on the way. */}
      <div className="line">
        <MenuButton
          icon="zoomIn"
          label="Add a step"
          face="Add a step..."
          disabled={disabled}
          rows={STEP_TOOLS.map(({ kind, label }) => ({ id: kind, label }))}
          onPick={add}
        />
      </div>
    </>
  );
}

interface StepOptionProps {
  readonly field: StepField;
  readonly value: StepValue;
  readonly disabled: boolean;
  readonly onChange: (value: StepValue) => void;
}

function StepOption({ field, value, disabled, onChange }: StepOptionProps) {
  // A number field without bounds of its own gets -1e9 and 1e9, and a select without choices gets
  // an empty list, so the code below needs no tests for missing members.
  const { label, type, min = -1e9, max = 1e9, choices = [] } = field;
  // Only a real true ticks the box; the string "true" or a missing value shows it unticked. The
  // row carries its own label, so it returns before the Field that wraps the other inputs.
  if (type === "bool") return <CheckRow label={label} value={value === true} disabled={disabled} onChange={onChange} />;
  const text = String(value);
  return (
    <Field label={label}>
      {type === "number" ? (
        <NumberInput
          label={label}
          value={Number(value)}
          least={min}
          most={max}
          step="any"
          disabled={disabled}
          onChange={onChange}
        />
      ) : type === "select" ? (
        <Choice
          label={label}
          value={text}
          disabled={disabled}
          choices={choices.map((choice) => ({ value: choice, label: choice }))}
          onChange={onChange}
        />
      ) : (
        <input
          className="input"
          aria-label={label}
          maxLength={MAX_TEXT}
          value={text}
          disabled={disabled}
          autoComplete="off"
          onChange={({ target }) => onChange(target.value)}
        />
      )}
    </Field>
  );
}
