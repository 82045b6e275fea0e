import { messageOf } from "@quorvel/core/messageOf";
import { useEffect, useState } from "react";

interface PicksInTurn {
  readonly isReading: boolean;
  /** What has to be said about the files that came last. */
  readonly problem: string | null;
  readonly add: (files: readonly File[]) => void;
}

/**
 * Reads files one pick after the other: those that are dropped meanwhile wait for their turn. `read` gives sentences about
 * what was left out.
 */
export function useFileReading(read: (files: readonly File[]) => Promise<readonly string[]>): PicksInTurn {
  const [picks, setPicks] = useState<readonly (readonly File[])[]>([]);
  const [problems, setProblems] = useState<readonly string[]>([]);
  const [next] = picks;
  // biome-ignore lint/correctness/useExhaustiveDependencies: every pick is read once, by what is known when its turn comes
  useEffect(() => {
    if (!next) return;
    void read(next)
      .catch((error) => [messageOf(error)])
      .then((found) => {
        setProblems((before) => [...before, ...found]);
        setPicks((before) => before.slice(1));
      });
  }, [next]);
  const add = (files: readonly File[]) => {
    if (files.length === 0) return;
    if (picks.length === 0) setProblems([]);
    setPicks((before) => [...before, files]);
  };
  return { isReading: picks.length > 0, problem: problems.length > 0 ? problems.join(" ") : null, add };
}
