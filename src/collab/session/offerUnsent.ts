import { countText } from "@app/model/wording";
import { askUntilAnswered } from "@app/state/app-store/toasts";
import { hubStore, navigateHub } from "@app/state/hubStore";
import { reachesServers } from "@app/state/reachesServers";

/**
 * For start-up: a page that crashed in a live session takes the person's last changes along, and nobody looks for them in
 * the list of sessions.
 */
export async function offerUnsent(): Promise<void> {
  if (!reachesServers() || !hubStore.get().profile.email) return;
  const { allUnsent } = await import("./view");
  const count = (await allUnsent()).reduce((sum, work) => sum + work.count, 0);
  const isShown = () => hubStore.get().route.view === "sessions";
  if (count === 0 || isShown()) return;
  const text = `${countText(count, "change")} of yours in a live session never reached the others.`;
  const end = askUntilAnswered(text, "Send now?", [
    { label: "Show in Sessions", run: () => navigateHub({ view: "sessions" }) },
    { label: "Not now", run: () => {} },
  ]);
  const stop = hubStore.subscribe(() => {
    if (!isShown()) return;
    stop();
    end(); // they may have come there by themselves
  });
}
