import { useEffect, useRef, useState } from "react";

/** Shows what stands on the sheets in a dialog that has just opened. True while that is still being read. */
export function usePlaced<Placed>(read: () => Promise<Placed | null>, show: (placed: Placed) => void): boolean {
  const [isReading, setIsReading] = useState(true);
  const first = useRef({ read, show });
  useEffect(() => {
    const { current } = first;
    void current.read().then((placed) => {
      setIsReading(false);
      if (placed) current.show(placed);
    });
  }, []);
  return isReading;
}

/** Fills in what stands on the sheets. What was chosen since the dialog opened with its `first` values stays. */
export function unlessChosen<Values extends object>(first: Values, placed: Values): (now: Values) => Values {
  return (now) => {
    const chosen = Object.entries(now).filter(([key, value]) => value !== first[key as keyof Values]);
    return { ...placed, ...Object.fromEntries(chosen) };
  };
}
