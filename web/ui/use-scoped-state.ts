import { useCallback, useLayoutEffect, useMemo, useRef, useState } from 'react'

type Change<T> = T | ((previous: T) => T)

/**
 * State that belongs to an account and to one thing in it. When either changes it starts again, and an answer that was
 * still on its way for the one before is dropped.
 */
export function useScopedState<T>(scope: unknown, owner: unknown, initial: T): [T, (change: Change<T>) => void] {
  const place = useMemo(() => ({ scope, owner }), [scope, owner])
  const current = useRef(place)
  const [held, setHeld] = useState<{ place: object; value: T }>()
  useLayoutEffect(() => {
    current.current = place
  }, [place])

  // biome-ignore lint/correctness/useExhaustiveDependencies: the first value counts only where nothing was set yet
  const set = useCallback(
    (change: Change<T>) => {
      if (current.current !== place) return
      setHeld((now) => {
        const previous = now?.place === place ? now.value : initial
        return { place, value: change instanceof Function ? change(previous) : change }
      })
    },
    [place],
  )
  return [held?.place === place ? held.value : initial, set]
}
