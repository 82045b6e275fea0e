import { useStore } from "@app/state/useStore";
import { useEffect } from "react";
import { OpenLinkDialog } from "./OpenLinkDialog";
import { PageActionsDialog } from "./PageActionsDialog";
import { pageActionsState } from "./pageActionsState";
import { watchPageActions } from "./watchPages";

/** Runs the actions of pages while it is there, and shows the dialogs about them. */
export function PageActionsHost() {
  useEffect(watchPageActions, []);
  const dialogPage = useStore(pageActionsState, (state) => state.dialogPage);
  const link = useStore(pageActionsState, (state) => state.link);
  return (
    <>
      {dialogPage !== null && <PageActionsDialog key={dialogPage} page={dialogPage} />}
      {link !== null && <OpenLinkDialog link={link} />}
    </>
  );
}
