import { hubStore, navigateHub, openHubDialog } from "@app/adapter/models/hubStore";
import type { HubRoute } from "@app/model/hub/routes";
import { showToast } from "@app/state/app-store";
import { useEffect } from "react";

type JoinRoute = Extract<HubRoute, { readonly view: "join" }>;

const FIRST_SESSION = "Add your name and e-mail address first; then open the link again.";
const FIRST_PROJECT = "Add your name and e-mail address, or sign in, first; then open the link again.";

export function useJoinLink(route: HubRoute, isReady: boolean): void {
  useEffect(() => {
    if (isReady && route.view === "join") offerToJoin(route);
  }, [route, isReady]);
}

/** Any page can lead here, and those who are joined see who the person is: the link only fills in the code. */
function offerToJoin({ kind, code }: JoinRoute): void {
  const isSession = kind === "session";
  if (!hubStore.get().profile.email) {
    showToast(isSession ? FIRST_SESSION : FIRST_PROJECT, "error");
    navigateHub({ view: "settings" });
    return;
  }
  navigateHub({ view: isSession ? "sessions" : "projects" });
  openHubDialog(isSession ? "join-session" : "join-project", code);
}
