import { notBuilt } from "@quorvel/core/notBuilt";
import type { PageNumber } from "@quorvel/core/pageCounting";

/** Opens the dialog for what happens when the page is shown or left. */
export const openPageActionsDialog: (page: PageNumber) => void = notBuilt;
