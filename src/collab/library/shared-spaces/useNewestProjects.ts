import { useEffect } from "react";
import { isShared, refreshSharedProjects } from "./sharedProjects";

/** Others change a shared project, too. What they did is there when the person comes, also back to the window. */
export function useNewestProjects(space: string): void {
  useEffect(() => {
    if (!isShared(space)) return;
    const refresh = () => void refreshSharedProjects();
    refresh();
    window.addEventListener("focus", refresh);
    return () => window.removeEventListener("focus", refresh);
  }, [space]);
}
