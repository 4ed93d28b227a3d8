import { useCallback, useLayoutEffect, useMemo, useRef, useState } from 'react'

type Change<T> = T | ((previous: T) => T)

/**
 * State that belongs to an account and an item in it. When either changes, the state is reset, and updates for the
 * previous one are ignored.
 */
export function useScopedState<T>(scope: unknown, owner: unknown, initial: T): [T, (change: Change<T>) => void] {
  const key = useMemo(() => ({ scope, owner }), [scope, owner])
  const current = useRef(key)
  const [stored, setStored] = useState<{ key: object; value: T }>()
  useLayoutEffect(() => {
    current.current = key
  }, [key])

  // biome-ignore lint/correctness/useExhaustiveDependencies: the initial value is only used until the first update
  const set = useCallback(
    (change: Change<T>) => {
      if (current.current !== key) return
      setStored((latest) => {
        const previous = latest?.key === key ? latest.value : initial
        return { key, value: change instanceof Function ? change(previous) : change }
      })
    },
    [key],
  )
  return [stored?.key === key ? stored.value : initial, set]
}
