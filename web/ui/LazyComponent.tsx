import { type ComponentType, createElement, useEffect, useState } from 'react'
import { apiGetJson } from '../api/request.ts'
import { retryUntilAborted } from '../lib/clock.ts'
import { isPageOutdated, updateAction, useIsPageOutdated } from '../lib/page-version.ts'
import { whenIdle } from '../lib/when-idle.ts'
import { Alert } from './Alert.tsx'
import { StatusLine } from './StatusLine.tsx'
import './lazy-component.css'

interface LazyOptions<Props> {
  /** Wanted at the first click: its code is fetched as soon as the mail is shown. */
  preloadFirst?: boolean
  /** Large and seldom opened: its code is not fetched before it is shown. */
  noPreload?: boolean
  /** Stands below the message when the code cannot be fetched: what the user has in there stays in sight. */
  errorFallback?: ComponentType<Props>
}

const QUIET_AFTER = 2000

const soonest = new Set<() => Promise<unknown>>()
const expected = new Set<() => Promise<unknown>>()
let expecting = false

/**
 * A component whose code is fetched after that of the page, at the latest when it is first shown:
 * `lazyComponent(() => import('./X.tsx').then((part) => part.X), 'Loading…')`.
 */
export function lazyComponent<Props extends object>(
  load: () => Promise<ComponentType<Props>>,
  waiting: string,
  { preloadFirst = false, noPreload = false, errorFallback }: LazyOptions<Props> = {},
): ComponentType<Props> {
  let loaded: ComponentType<Props> | undefined
  const fetchPart = async () => {
    loaded ??= await load()
    return loaded
  }
  if (preloadFirst) soonest.add(fetchPart)
  else if (!noPreload) expected.add(fetchPart)

  // biome-ignore lint/correctness/noComponentHookFactories: called once for each part, at the top of a module
  return function LazyPart(props: Props) {
    const [Part, setPart] = useState(() => loaded)
    const [failed, setFailed] = useState(false)
    const [tries, setTries] = useState(0)
    const isOutdated = useIsPageOutdated()

    // biome-ignore lint/correctness/useExhaustiveDependencies: whoever does not want to wait tries again at once
    useEffect(() => {
      if (Part) return
      const unshown = new AbortController()
      const fetchShown = async () => {
        try {
          return await fetchPart()
        } catch (error) {
          // The answer tells whether the part is gone for good, because Tavro was updated.
          await apiGetJson('config').catch(() => {})
          if (!unshown.signal.aborted) setFailed(true)
          if (isPageOutdated()) unshown.abort()
          throw error
        }
      }
      retryUntilAborted(fetchShown, unshown.signal).then(
        (part) => setPart(() => part),
        () => {},
      )
      return () => unshown.abort()
    }, [Part, tries])

    const tryAgain = () => {
      setFailed(false)
      setTries(tries + 1)
    }

    if (Part) return createElement(Part, props)
    if (!failed) return <StatusLine busy>{waiting}</StatusLine>
    return (
      <>
        {isOutdated ? (
          <Alert onRetry={updateAction().run} retryLabel={updateAction().label}>
            Tavro was updated. {updateAction().label} it to open this.
          </Alert>
        ) : (
          <Alert onRetry={tryAgain}>This part of Tavro could not be loaded.</Alert>
        )}
        {errorFallback && createElement(errorFallback, props)}
      </>
    )
  }
}

/** Fetches what is likely to be opened, part by part, whenever the page has nothing else to do. */
export async function preloadComponents(): Promise<void> {
  if (expecting) return
  expecting = true
  await fetchInTurn(soonest)
  await new Promise((quiet) => setTimeout(quiet, QUIET_AFTER))
  await fetchInTurn(expected)
}

async function fetchInTurn(parts: Set<() => Promise<unknown>>): Promise<void> {
  // A part that has parts of its own adds them while this runs.
  for (const fetchPart of parts) {
    await whenIdle()
    // What fails here is asked for again when it is shown.
    await fetchPart().catch(() => {})
  }
}
