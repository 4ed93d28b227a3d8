import type { ReactNode } from 'react'

/**
 * Isolates lines without letters in a text. Below a Hebrew line, browsers would show "052 123 4567" as "4567 123 052".
 * `position` distinguishes the parts of a longer text.
 */
export function isolateNumbers(text: string, position = 0): ReactNode[] {
  return text.split(/(?<=\n)([^\p{L}\n]+)(?=\n|$)/u).map((part, index) =>
    index % 2 ? (
      // biome-ignore lint/suspicious/noArrayIndexKey: the parts follow from the text
      <bdi key={`${position}-${index}`} dir="ltr">
        {part}
      </bdi>
    ) : (
      part
    ),
  )
}
