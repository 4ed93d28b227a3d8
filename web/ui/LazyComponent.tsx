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

const PRELOAD_DELAY_MS = 2000

const preloadFirstLoaders = new Set<() => Promise<unknown>>()
const preloadLoaders = new Set<() => Promise<unknown>>()
let isPreloading = false

/**
 * A component whose code is fetched after that of the page, at the latest when it is first shown:
 * `lazyComponent(() => import('./X.tsx').then((part) => part.X), 'Loading…')`.
 */
export function lazyComponent<Props extends object>(
  load: () => Promise<ComponentType<Props>>,
  loadingText: string,
  { preloadFirst = false, noPreload = false, errorFallback }: LazyOptions<Props> = {},
): ComponentType<Props> {
  let loaded: ComponentType<Props> | undefined
  const loadOnce = async () => {
    loaded ??= await load()
    return loaded
  }
  if (preloadFirst) preloadFirstLoaders.add(loadOnce)
  else if (!noPreload) preloadLoaders.add(loadOnce)

  // biome-ignore lint/correctness/noComponentHookFactories: called once for each part, at the top of a module
  return function LazyPart(props: Props) {
    const [Part, setPart] = useState(() => loaded)
    const [failed, setFailed] = useState(false)
    const [attempts, setAttempts] = useState(0)
    const isOutdated = useIsPageOutdated()

    // biome-ignore lint/correctness/useExhaustiveDependencies: whoever does not want to wait tries again at once
    useEffect(() => {
      if (Part) return
      const controller = new AbortController()
      const loadAndReport = async () => {
        try {
          return await loadOnce()
        } catch (error) {
          // The answer tells whether the part is gone for good, because Tavro was updated.
          await apiGetJson('config').catch(() => {})
          if (!controller.signal.aborted) setFailed(true)
          if (isPageOutdated()) controller.abort()
          throw error
        }
      }
      retryUntilAborted(loadAndReport, controller.signal).then(
        (part) => setPart(() => part),
        () => {},
      )
      return () => controller.abort()
    }, [Part, attempts])

    const tryAgain = () => {
      setFailed(false)
      setAttempts(attempts + 1)
    }

    if (Part) return createElement(Part, props)
    if (!failed) return <StatusLine busy>{loadingText}</StatusLine>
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
  if (isPreloading) return
  isPreloading = true
  await loadSequentially(preloadFirstLoaders)
  await new Promise((resolve) => setTimeout(resolve, PRELOAD_DELAY_MS))
  await loadSequentially(preloadLoaders)
}

async function loadSequentially(loaders: Set<() => Promise<unknown>>): Promise<void> {
  // A part that has parts of its own adds them while this runs.
  for (const load of loaders) {
    await whenIdle()
    // What fails here is asked for again when it is shown.
    await load().catch(() => {})
  }
}
