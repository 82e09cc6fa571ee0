import { type ComponentType, useEffect, useState } from 'react';

type Load<Props> = () => Promise<{ default: ComponentType<Props> }>;

/**
 * Returns a component whose module is loaded when it is first shown, or with `preload`. Until then it shows `Fallback`
 * with the same props, or nothing.
 *
 * Use this instead of React's `lazy`: React keeps a fallback for at least 300 ms, even if the module is already there.
 */
export function loadOnDemand<Props extends object>(load: Load<Props>, Fallback: ComponentType<Props> = () => null) {
  const module = createModule(load);
  return Object.assign((props: Props) => <Content module={module} props={props} Fallback={Fallback} />, {
    preload: module.preload,
  });
}

interface Module<Props> {
  loaded(): ComponentType<Props> | undefined;
  preload(): Promise<ComponentType<Props>>;
}

function createModule<Props>(load: Load<Props>): Module<Props> {
  let loaded: ComponentType<Props> | undefined;
  let loading: Promise<ComponentType<Props>> | undefined;

  async function read(): Promise<ComponentType<Props>> {
    try {
      loaded = (await load()).default;
      return loaded;
    } catch (error) {
      // The next attempt loads it again.
      loading = undefined;
      throw error;
    }
  }

  return {
    loaded: () => loaded,
    preload() {
      loading ??= read();
      return loading;
    },
  };
}

interface ContentProps<Props> {
  module: Module<Props>;
  props: Props;
  Fallback: ComponentType<Props>;
}

function Content<Props extends object>({ module, props, Fallback }: ContentProps<Props>) {
  const [{ Loaded, failure }, setShown] = useState<{ Loaded?: ComponentType<Props>; failure?: { error: unknown } }>(
    () => {
      // Start now, in parallel with the first render of the other components. The effect reports errors.
      if (!module.loaded()) module.preload().catch(() => {});
      return { Loaded: module.loaded() };
    },
  );
  useEffect(() => {
    if (Loaded) return;
    module.preload().then(
      (component) => setShown({ Loaded: component }),
      (error) => setShown({ failure: { error } }),
    );
  }, [module, Loaded]);
  if (failure) throw failure.error;
  const Shown = Loaded ?? Fallback;
  return <Shown {...props} />;
}
