import { fieldCalculator, hidingFields } from "@app/adapter/form-fields/fieldCalculators";
import type { MediaScript } from "@app/state/viewer-store/viewerState";
import { hasUnknownFormat } from "@quorvel/forms/fields/model/displayFormat";
import type { FormField } from "@quorvel/forms/fields/model/formField";
import type { TriggerKey } from "@quorvel/viewer/document/widgets/widgetRecords";
import { useForms } from "./formsStore";

const WHEN: Readonly<Record<TriggerKey, string>> = {
  ...{ K: "while it is typed", F: "how it is shown", V: "once it is filled in", C: "how it is worked out" },
  ...{ U: "on a click", D: "on a press", E: "under the pointer", X: "left by the pointer", Fo: "entered", Bl: "left" },
  ...{ PO: "page opened", PC: "page closed", PV: "page in view", PI: "page out of view" },
};
/** Form editors write these beside the format of a number or a date, which says the same. */
const OF_FORMAT = /^\s*AF(Number|Percent|Date|Time)_Keystroke/;

const NONE: readonly MediaScript[] = [];

/** The scripts of fields that do something which this form doesn't do here. */
export function useFieldScripts(): readonly MediaScript[] {
  const model = useForms((state) => state.model);
  useForms(({ version }) => version); // the model itself stays the same object
  return model?.fields.flatMap(scriptsNotRun) ?? NONE;
}

/** By the actions of a field, with its name: all of them are asked for at each letter that somebody types. */
const known = new WeakMap<FormField["actions"], { readonly name: string; readonly scripts: readonly MediaScript[] }>();

function scriptsNotRun(field: FormField): readonly MediaScript[] {
  const { actions, name } = field;
  const before = known.get(actions);
  if (before?.name === name) return before.scripts;
  const scripts = readScripts(field);
  known.set(actions, { name, scripts });
  return scripts;
}

function readScripts(field: FormField): MediaScript[] {
  return Object.entries(field.actions).flatMap(([key, actions]) =>
    actions.flatMap(({ data }): MediaScript[] => {
      const trigger = key as TriggerKey;
      if (typeof data?.JS !== "string" || isFollowed(field, trigger, data.JS)) return [];
      return [{ where: `Field "${field.name}", ${WHEN[trigger]}`, source: data.JS, alerts: [] }];
    }),
  );
}

function isFollowed(field: FormField, trigger: TriggerKey, script: string): boolean {
  switch (trigger) {
    case "C":
      return fieldCalculator(script) !== null;
    case "F":
      return !hasUnknownFormat(field);
    case "K":
      return OF_FORMAT.test(script) && field.actions.F !== undefined && !hasUnknownFormat(field);
    case "V":
      return hidingFields(script) !== null;
    default:
      return false;
  }
}
