import { appStore } from "@app/state/app-store/appStore";
import { showToast } from "@app/state/app-store/toasts";
import { goTo } from "@app/state/engine-access/engineCommands";
import type { FormModel } from "@quorvel/forms/fields/model/formModel";
import type { PageWidget, WidgetAction } from "@quorvel/viewer/document/widgets/widgetRecords";

export interface ButtonActions {
  readonly form: FormModel;
  readonly resetFields: (names: readonly string[]) => void;
  readonly openWebLink: (address: string) => void;
  /** By the names of the fields, whether each is hidden from now on. */
  readonly showOrHideFields: (hidden: ReadonlyMap<string, boolean>) => void;
}

/** A bit of an annotation's flags. */
const HIDDEN = 2;
/** The fields that a reset names are left out instead. */
const EXCLUDES = 1;

/** What a click on a push button does. Scripts are never run, and nothing is sent or opened. */
export function pressButton({ actions: { U: actions = [] } }: PageWidget, can: ButtonActions): void {
  const hidden = fieldsToHide(actions, can.form);
  if (hidden.size > 0) can.showOrHideFields(hidden);
  const isDone = actions.map((action) => run(action, can)).some(Boolean);
  if (!isDone && actions.length > 0) showToast("What this button does is not supported, so nothing was changed.");
}

function run({ subtype, data }: WidgetAction, { form, resetFields, openWebLink }: ButtonActions): boolean {
  switch (subtype) {
    case "ResetForm":
      resetFields(fieldsToReset(form, data.Fields ?? [], ((data.Flags ?? 0) & EXCLUDES) !== 0));
      return true;
    case "Hide":
      return true;
    case "SubmitForm":
      form.policy.submitForm();
      return true;
    case "Launch":
      form.policy.launch();
      return true;
    case "URI":
      if (data.URI) openWebLink(data.URI);
      return true;
    case "GoTo":
      if (typeof data.page === "number") goTo(data.page + 1);
      return true;
    case "Named":
      return goToNamed(data.N ?? "");
    default:
      return false;
  }
}

/** Of several actions on one field the last counts. Fields that are as they should be stay out. */
function fieldsToHide(actions: readonly WidgetAction[], form: FormModel): ReadonlyMap<string, boolean> {
  const wanted = new Map<string, boolean>();
  for (const { subtype, data } of actions) {
    if (subtype === "Hide") for (const name of namedFields(form, data.T ?? [])) wanted.set(name, data.H ?? true);
  }
  const isSo = (name: string, isHidden: boolean) =>
    form.field(name)?.widgets.every(({ annotationFlags }) => ((annotationFlags & HIDDEN) !== 0) === isHidden);
  return new Map([...wanted].filter(([name, isHidden]) => !isSo(name, isHidden)));
}

/** A name stands for all fields of its group, too. */
function namedFields({ fields }: FormModel, listed: readonly string[]): string[] {
  const isListed = (name: string) => listed.some((one) => name === one || name.startsWith(`${one}.`));
  return fields.map(({ name }) => name).filter(isListed);
}

function fieldsToReset(form: FormModel, listed: readonly string[], isExcluding: boolean): string[] {
  const names = form.fields.map(({ name }) => name);
  if (listed.length === 0) return names;
  const named = new Set(namedFields(form, listed));
  return names.filter((name) => named.has(name) !== isExcluding);
}

function goToNamed(name: string): boolean {
  const { page, doc } = appStore.get();
  const pages: Readonly<Record<string, number>> = {
    FirstPage: 1,
    PrevPage: page - 1,
    NextPage: page + 1,
    LastPage: doc.pages.length,
  };
  if (!Object.hasOwn(pages, name)) return false;
  goTo(pages[name]);
  return true;
}
