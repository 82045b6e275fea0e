import { showToast } from "@app/state/app-store";
import { useEffect, useState } from "react";

type SessionViews = typeof import("../../session/view");

/** Live sessions bring their client along, which is fetched when one of their views is first wanted: null until then. */
export function useSessionViews(isWanted = true): SessionViews | null {
  const [views, setViews] = useState<SessionViews | null>(null);
  useEffect(() => {
    const fetch = () => {
      const again = { label: "Try again", run: fetch };
      const tell = () => showToast("The live sessions could not be loaded.", "error", again);
      import("../../session/view").then(setViews, tell);
    };
    if (isWanted) fetch();
  }, [isWanted]);
  return views;
}
