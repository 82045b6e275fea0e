import { type ComponentType, useEffect, useState } from "react";
import { firstPictureShown } from "./firstPicture";
import { Guarded } from "./Guarded";

interface LaterOptions {
  /** The first picture may wait for what it asks. */
  readonly isUrgent?: boolean;
}

/**
 * A view whose code is fetched when it is first shown. Its place stays empty until then: for a moment, as the code lies
 * on the same computer or in the browser's store. Code that couldn't be fetched is asked for again.
 *
 * React's own `lazy` isn't used, as it holds back what comes after an empty place for 300 ms.
 */
export function later<Props extends object>(
  load: () => Promise<ComponentType<Props>>,
  { isUrgent = false }: LaterOptions = {},
): ComponentType<Props> {
  let View: ComponentType<Props> | null = null;
  const fetchView = async () => {
    if (!isUrgent) await firstPictureShown();
    View = await load();
  };
  // biome-ignore lint/correctness/noComponentHookFactories: each view is made once, when its module loads
  function Latest(props: Props) {
    const [fetched, setFetched] = useState<{ readonly failure?: unknown } | null>(null);
    useEffect(() => {
      if (View) return;
      let isShown = true;
      fetchView().then(
        () => isShown && setFetched({}),
        (failure) => isShown && setFetched({ failure }),
      );
      return () => {
        isShown = false;
      };
    }, []);
    if (fetched && "failure" in fetched) throw fetched.failure;
    return View && <View {...props} />;
  }
  // biome-ignore lint/correctness/noComponentHookFactories: the same
  return function Later(props: Props) {
    return (
      <Guarded>
        <Latest {...props} />
      </Guarded>
    );
  };
}
