import { type ComponentType, lazy, Suspense } from "react";
import { firstPictureShown } from "./firstPicture";
import { Guarded } from "./Guarded";

interface LaterOptions {
  /** The first picture may wait for what it asks. */
  readonly isUrgent?: boolean;
}

/**
 * A view whose code is fetched when it is first shown. Its place stays empty until then: for a moment, as the code lies
 * on the same computer or in the browser's store. Code that couldn't be fetched is asked for again.
 */
export function later<Props extends object>(
  load: () => Promise<ComponentType<Props>>,
  { isUrgent = false }: LaterOptions = {},
): ComponentType<Props> {
  const fetched = () => {
    const fetch = async () => {
      if (!isUrgent) await firstPictureShown();
      return { default: await load() };
    };
    return lazy(fetch) as unknown as ComponentType<Props>;
  };
  let View = fetched();
  const refetch = () => {
    View = fetched();
  };
  // biome-ignore lint/correctness/noComponentHookFactories: each view is made once, when its module loads
  function Latest(props: Props) {
    return <View {...props} />;
  }
  // biome-ignore lint/correctness/noComponentHookFactories: the same
  return function Later(props: Props) {
    return (
      <Guarded onFailure={refetch}>
        <Suspense fallback={null}>
          <Latest {...props} />
        </Suspense>
      </Guarded>
    );
  };
}
