import { useEffect, useEffectEvent, useState } from 'react'

interface TypedText {
  text: string
  type(text: string): void
  /** Passes on the text now instead of after the next frame. */
  passOn(): void
}

/**
 * The text of a field that redraws a large part of the page. It is passed on only after the page has shown it, so that
 * redrawing delays neither the next key nor a search that starts with Enter.
 */
export function useTypedText(text: string, onChange: (text: string) => void): TypedText {
  const [typed, setTyped] = useState<string>()
  const passOn = () => {
    if (typed === undefined) return
    onChange(typed)
    setTyped(undefined)
  }
  const passOnLater = useEffectEvent(passOn)
  useEffect(() => {
    if (typed === undefined) return
    let timer: ReturnType<typeof setTimeout> | undefined
    const frame = requestAnimationFrame(() => {
      timer = setTimeout(passOnLater)
    })
    return () => {
      cancelAnimationFrame(frame)
      clearTimeout(timer)
    }
  }, [typed])
  return { text: typed ?? text, type: setTyped, passOn }
}
