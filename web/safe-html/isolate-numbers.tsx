import type { ReactNode } from 'react'

/**
 * Isolates lines without letters in a text. Below a Hebrew line, Chromium would show "052 123 4567" as "4567 123 052".
 * Successive lines are isolated together, because a report can have tens of thousands.
 */
export function isolateNumbers(text: string): ReactNode[] {
  return text.split(/(?<=\n)([^\p{L}\n]\P{L}*)(?=\n|$)/u).map((part, index) =>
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
