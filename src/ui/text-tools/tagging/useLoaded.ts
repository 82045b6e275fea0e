import { useEffect, useState } from "react";

/** What a dialog reads when it opens: its value, or why there is none. Both are null until then. */
export interface Loaded<Value> {
  readonly value: Value | null;
  readonly problem: string | null;
  readonly isLoading: boolean;
}

export function useLoaded<Value>(load: () => Promise<Value>): Loaded<Value> {
  const [state, setState] = useState<Loaded<Value>>({ value: null, problem: null, isLoading: true });
  useEffect(() => {
    let isThere = true;
    const show = (next: Partial<Loaded<Value>>) => {
      if (isThere) setState({ value: null, problem: null, isLoading: false, ...next });
    };
    load().then(
      (value) => show({ value }),
      (error: Error) => show({ problem: error.message }),
    );
    return () => {
      isThere = false;
    };
  }, [load]);
  return state;
}
