import { useCallback, useLayoutEffect, useMemo, useRef, useState } from 'react'

type Change<T> = T | ((previous: T) => T)

/**
 * State that belongs to an account and to one thing in it. When either changes it starts again, and an answer that was
 * still on its way for the one before is dropped.
 */
export function useScopedState<T>(scope: unknown, owner: unknown, initial: T): [T, (change: Change<T>) => void] {
  const key = useMemo(() => ({ scope, owner }), [scope, owner])
  const current = useRef(key)
  const [stored, setStored] = useState<{ place: object; value: T }>()
  useLayoutEffect(() => {
    current.current = key
  }, [key])

  // biome-ignore lint/correctness/useExhaustiveDependencies: the first value counts only where nothing was set yet
  const set = useCallback(
    (change: Change<T>) => {
      if (current.current !== key) return
      setStored((now) => {
        const previous = now?.place === key ? now.value : initial
        return { place: key, value: change instanceof Function ? change(previous) : change }
      })
    },
    [key],
  )
  return [stored?.place === key ? stored.value : initial, set]
}
