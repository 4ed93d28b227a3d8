import { type ChangeEvent, useRef } from 'react'
import type { MessageEditor } from './message-editor.ts'

/** Returns the properties of a `select` that formats the text. */
export function useFormatMenu(editor: MessageEditor, choose: (value: string) => void) {
  const isOpenedByPointer = useRef(false)
  return {
    onPointerDown() {
      isOpenedByPointer.current = true
    },
    onChange({ target: menu }: ChangeEvent<HTMLSelectElement>) {
      const { value } = menu
      // Without the focus, the caret would lose its place when its paragraph is replaced.
      editor.resume()
      choose(value)
      // With the keyboard, people may need several keys for their choice. With the mouse, the next words would choose
      // other options, such as "Remove row" for "Rebecca".
      if (!isOpenedByPointer.current) menu.focus()
      isOpenedByPointer.current = false
    },
  }
}
