import { type MouseEvent, useRef } from 'react'
import { useSection } from '../workspace/use-workspace.ts'
import { useMail } from './use-mail.ts'

/**
 * Returns mouse handlers that close the open message when the user clicks on empty background. `classNames` are those
 * of the elements that count as background. The mouse must also have been pressed there, because selecting text past
 * the edge of the message ends with a click on the element around both.
 */
export function useBackgroundClick(classNames: string[]) {
  const inMail = useSection() === 'mail'
  const deselect = useMail((mail) => mail.deselect)
  const pressed = useRef<EventTarget>(null)
  const isBackground = (target: EventTarget) =>
    target instanceof Element && classNames.some((name) => target.classList.contains(name))
  return {
    onMouseDown: ({ target }: MouseEvent) => {
      pressed.current = target
    },
    onClick: ({ target }: MouseEvent) => {
      if (inMail && target === pressed.current && isBackground(target)) deselect()
    },
  }
}
