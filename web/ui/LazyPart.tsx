import { type ComponentType, createElement, useEffect, useState } from 'react'
import { Alert } from './Alert.tsx'
import { StatusLine } from './StatusLine.tsx'

/** A component whose code is fetched when it is first shown: `lazyPart(() => import('./X.tsx').then((m) => m.X), 'Loading…')`. */
export function lazyPart<Props extends object>(
  load: () => Promise<ComponentType<Props>>,
  waiting: string,
): ComponentType<Props> {
  let loaded: ComponentType<Props> | undefined

  // biome-ignore lint/correctness/noComponentHookFactories: called once for each part, at the top of a module
  return function LazyPart(props: Props) {
    const [Part, setPart] = useState(() => loaded)
    const [failed, setFailed] = useState(false)

    useEffect(() => {
      if (Part || failed) return
      let shown = true
      load().then(
        (part) => {
          loaded = part
          if (shown) setPart(() => part)
        },
        () => shown && setFailed(true),
      )
      return () => {
        shown = false
      }
    }, [Part, failed])

    if (Part) return createElement(Part, props)
    if (!failed) return <StatusLine busy>{waiting}</StatusLine>
    const retry = (
      <button type="button" onClick={() => setFailed(false)}>
        Try again
      </button>
    )
    return <Alert action={retry}>This part of Tavro could not be loaded.</Alert>
  }
}
