import { hubStore, navigateHub } from "@app/adapter/models/hubStore";
import type { HubRoute } from "@app/model/hub/routes";
import { showToast } from "@app/state/app-store";
import { useEffect } from "react";
import { messageOf } from "../../messageOf";
import { joinProjectByCode } from "../../projects/screen/joinProjectByCode";

type JoinRoute = Extract<HubRoute, { readonly view: "join" }>;

const FIRST_SESSION = "Add your name and e-mail address first; then open the link again.";
const FIRST_PROJECT = "Add your name and e-mail address, or sign in, first; then open the link again.";

/** The link that is being acted on. The address tells of it more than once, and so may the page. */
let acting: string | null = null;

export function useJoinLink(route: HubRoute, isReady: boolean): void {
  useEffect(() => {
    if (isReady && route.view === "join") void followJoinLink(route);
  }, [route, isReady]);
}

/** Joins what the link is for, and leaves the link's address. */
export async function followJoinLink({ kind, code }: JoinRoute): Promise<void> {
  const link = `${kind} ${code}`;
  if (acting === link) return;
  acting = link;
  const isSession = kind === "session";
  try {
    if (!hubStore.get().profile.email) {
      showToast(isSession ? FIRST_SESSION : FIRST_PROJECT, "error");
      navigateHub({ view: "settings" });
    } else if (isSession) await (await import("../../session/view")).joinByCode(code);
    else navigateHub({ view: "project", project: (await joinProjectByCode(code)).id });
  } catch (error) {
    showToast(messageOf(error), "error");
    navigateHub({ view: isSession ? "sessions" : "projects" });
  } finally {
    acting = null;
  }
}
