import { type ComponentType, lazy, Suspense } from "react";

/**
 * A view whose code is fetched when it is first shown. Its place stays empty until then: for a moment, as the code lies
 * on the same computer or in the browser's store.
 */
export function later<Props extends object>(load: () => Promise<ComponentType<Props>>): ComponentType<Props> {
  const View = lazy(async () => ({ default: await load() })) as unknown as ComponentType<Props>;
  // biome-ignore lint/correctness/noComponentHookFactories: each view is made once, when its module loads
  return function Later(props: Props) {
    return (
      <Suspense fallback={null}>
        <View {...props} />
      </Suspense>
    );
  };
}
