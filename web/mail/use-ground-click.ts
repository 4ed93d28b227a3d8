import type { MouseEvent } from 'react'
import { useSection } from '../workspace/use-workspace.ts'
import { useMail } from './use-mail.ts'

/** A click on the empty ground of the mail section leaves the open message. `ground` are the class names of that ground. */
export function useGroundClick(ground: string[]): (event: MouseEvent) => void {
  const inMail = useSection() === 'mail'
  const deselect = useMail((mail) => mail.deselect)
  return ({ target }) => {
    if (inMail && target instanceof Element && ground.some((name) => target.classList.contains(name))) deselect()
  }
}
