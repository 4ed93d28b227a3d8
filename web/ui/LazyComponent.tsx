import { type ComponentType, createElement, useEffect, useState } from 'react'
import { apiGetJson } from '../api/request.ts'
import { retryUntilAborted } from '../lib/clock.ts'
import { isPageOutdated, updateAction, useIsPageOutdated } from '../lib/page-version.ts'
import { whenIdle } from '../lib/when-idle.ts'
import { Alert } from './Alert.tsx'
import { StatusLine } from './StatusLine.tsx'
import './lazy-component.css'

interface LazyOptions<Props> {
  /** Needed at the first click, so its code is loaded right after the mail. */
  preloadFirst?: boolean
  /** Large and rarely used, so its code isn't loaded before it is needed. */
  noPreload?: boolean
  /** Rendered below the error message if the code can't be loaded, so that the user still sees their data. */
  errorFallback?: ComponentType<Props>
}

const PRELOAD_DELAY_MS = 2000

const preloadFirstLoaders = new Set<() => Promise<unknown>>()
const preloadLoaders = new Set<() => Promise<unknown>>()
let isPreloading = false

/**
 * Returns a component whose code is loaded after the page, at the latest when it is first rendered:
 * `lazyComponent(() => import('./X.tsx').then((module) => module.X), 'Loading…')`.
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
  return function LazyComponent(props: Props) {
    const [Part, setPart] = useState(() => loaded)
    const [failed, setFailed] = useState(false)
    /** Firefox never loads a module again after a connection error. */
    const [needsReload, setNeedsReload] = useState(false)
    const [attempts, setAttempts] = useState(0)
    const isOutdated = useIsPageOutdated()

    // biome-ignore lint/correctness/useExhaustiveDependencies: "Try again" doesn't wait for the next attempt
    useEffect(() => {
      if (Part) return
      const controller = new AbortController()
      let hasFailedOnline = false
      const loadAndReport = async () => {
        try {
          return await loadOnce()
        } catch (error) {
          // The response shows whether Tavro was updated, in which case this code no longer exists on the server.
          const isOnline = await apiGetJson('config').then(
            () => true,
            () => false,
          )
          if (!controller.signal.aborted) {
            setFailed(true)
            setNeedsReload(isOnline && hasFailedOnline)
          }
          hasFailedOnline ||= isOnline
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
          <Alert
            onRetry={needsReload ? () => location.reload() : tryAgain}
            retryLabel={needsReload ? 'Reload' : undefined}
          >
            This part of Tavro could not be loaded.
          </Alert>
        )}
        {errorFallback && createElement(errorFallback, props)}
      </>
    )
  }
}

/** Loads other code together with the components, so that it is still available after an update of the server. */
export function preload(load: () => Promise<unknown>): void {
  preloadLoaders.add(load)
}

/** Loads the code of all components that are likely to be used soon, one by one while the browser is idle. */
export async function preloadComponents(): Promise<void> {
  if (isPreloading) return
  isPreloading = true
  await loadSequentially(preloadFirstLoaders)
  await new Promise((resolve) => setTimeout(resolve, PRELOAD_DELAY_MS))
  await loadSequentially(preloadLoaders)
}

async function loadSequentially(loaders: Set<() => Promise<unknown>>): Promise<void> {
  // Loaded modules can add more loaders during the loop.
  for (const load of loaders) {
    await whenIdle()
    // This code is loaded again when it is rendered. Until the connection is back, the others would fail as well.
    await load().catch(() => retryUntilAborted(() => apiGetJson('config'), new AbortController().signal))
  }
}
