import type { ReactNode } from 'react'
import { RIGHT_TO_LEFT, textDirection } from './text-direction.ts'

/**
 * Isolates the lines of a Hebrew or Arabic text that are written from left to right. Below a Hebrew line, Chromium would
 * show "052 123 4567" as "4567 123 052", and misplace the brackets of "(Zoom) קישור". Successive lines are isolated
 * together, because a report can have tens of thousands. `isMixed` is about the whole text, if this is a part of it.
 */
export function isolateLines(text: string, isMixed = RIGHT_TO_LEFT.test(text)): ReactNode[] {
  if (!isMixed) return [text]
  const [first = '', ...lines] = text.split('\n')
  // Every second part is isolated.
  const parts = [first]
  for (const line of lines) {
    const isIsolated = parts.length % 2 === 0
    const direction = textDirection(line)
    if (!direction || isIsolated === (direction === 'ltr')) parts[parts.length - 1] += `\n${line}`
    else if (isIsolated) parts.push(`\n${line}`)
    else parts.push(`${parts.pop()}\n`, line)
  }
  return parts.map((part, index) =>
    index % 2 ? (
      // biome-ignore lint/suspicious/noArrayIndexKey: the parts follow from the text
      <bdi key={index} dir="ltr">
        {part}
      </bdi>
    ) : (
      part
    ),
  )
}
