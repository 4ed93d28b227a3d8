import { type ChangeEvent, useRef } from 'react'
import type { MessageEditor } from './message-editor.ts'

/** Returns the properties of a `select` that formats the text. */
export function useFormatMenu(editor: MessageEditor, choose: (value: string) => void) {
  const isOpenedByPointer = useRef(false)
  return {
    onPointerDown() {
      isOpenedByPointer.current = true
    },
    onChange({ target: { value } }: ChangeEvent<HTMLSelectElement>) {
      choose(value)
      // The next words would choose other options, such as "Remove row" for "Rebecca". With the keyboard, people may need
      // several keys for their choice. The browser forgets the first ones if the menu loses the focus.
      if (isOpenedByPointer.current) editor.resume()
      isOpenedByPointer.current = false
    },
  }
}
