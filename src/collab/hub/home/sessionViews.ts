import { showToast } from "@app/state/app-store/toasts";
import { useEffect, useState } from "react";

type SessionViews = typeof import("../../session/view");

let fetched: SessionViews | null = null;

export async function fetchSessionViews(): Promise<void> {
  fetched = await import("../../session/view");
}

/** Live sessions bring their client along, which is fetched behind the home area: null until it is there. */
export function useSessionViews(isWanted = true): SessionViews | null {
  const [views, setViews] = useState(fetched);
  useEffect(() => {
    const fetch = () => {
      const again = { label: "Try again", run: fetch };
      const tell = () => showToast("The live sessions could not be loaded.", "error", again);
      fetchSessionViews().then(() => setViews(fetched), tell);
    };
    if (isWanted && !fetched) fetch();
  }, [isWanted]);
  return views ?? fetched;
}
