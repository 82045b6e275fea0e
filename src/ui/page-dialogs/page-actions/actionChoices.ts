import { type PageAction, safeUri, type WritablePageAction } from "@quorvel/editing/pages/navigation/pageActionRules";

/** What the dialog holds of one action. "keep" leaves what is in the file. */
export interface ActionChoice {
  readonly choice: "none" | "goto" | "uri" | "keep";
  /** As typed, counted from 1. */
  readonly page: string;
  readonly uri: string;
}

/** An action that wasn't read is undefined, and kept like one that can't be shown. */
export function choiceOf(action: PageAction | null | undefined): ActionChoice {
  if (action === null) return { choice: "none", page: "1", uri: "" };
  switch (action?.kind) {
    case "goto":
      return { choice: "goto", page: String(action.page + 1), uri: "" };
    case "uri":
      return { choice: "uri", page: "1", uri: action.uri };
    default:
      return { choice: "keep", page: "1", uri: "" };
  }
}

/** The new action, null to take it away and undefined to leave it as it is; or the sentence that says what is wrong. */
export function actionFromChoice(
  chosen: ActionChoice,
  stored: PageAction | null | undefined,
  pageCount: number,
): { readonly action: WritablePageAction | null | undefined } | { readonly message: string } {
  const { choice, page, uri } = chosen;
  const before = choiceOf(stored);
  if (choice === "keep" || (choice === before.choice && page === before.page && uri === before.uri)) {
    return { action: undefined };
  }
  if (choice === "none") return { action: null };
  if (choice === "goto") {
    const number = page.trim() === "" ? Number.NaN : Number(page);
    const isPage = Number.isInteger(number) && number >= 1 && number <= pageCount;
    return isPage ? { action: { kind: "goto", page: number - 1 } } : { message: `A page from 1 to ${pageCount}` };
  }
  const address = safeUri(uri.trim());
  return address === null
    ? { message: "An http or https address, no spaces" }
    : { action: { kind: "uri", uri: address } };
}
