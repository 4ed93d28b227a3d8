import { Extension } from '@tiptap/core'
import type { Node as DocumentNode, ResolvedPos } from '@tiptap/pm/model'
import { Plugin, Selection, SelectionRange, TextSelection } from '@tiptap/pm/state'
import type { Mappable } from '@tiptap/pm/transform'

/**
 * Everything, although the browser only selects from the first letter to the last. Selecting more in the page would close
 * the menu of a phone, in which people choose "Copy" next.
 */
class WholeTextSelection extends TextSelection {
  override readonly ranges: readonly SelectionRange[]

  constructor($anchor: ResolvedPos, $head: ResolvedPos) {
    super($anchor, $head)
    const { doc } = $anchor
    this.ranges = [new SelectionRange(Selection.atStart(doc).$from, Selection.atEnd(doc).$to)]
  }

  /** Still includes everything after the text was formatted. */
  override map(doc: DocumentNode, mapping: Mappable): Selection {
    const mapped = super.map(doc, mapping)
    return mapped.empty ? mapped : (selectWholeText(doc) ?? mapped)
  }
}

function selectWholeText(doc: DocumentNode): WholeTextSelection | null {
  const start = Selection.findFrom(doc.resolve(0), 1, true)
  const end = Selection.findFrom(doc.resolve(doc.content.size), -1, true)
  return start && end && new WholeTextSelection(start.$from, end.$to)
}

/**
 * Includes images at the beginning and the end of the text in "Select all" of the menu of a phone or browser. Ctrl+A does
 * so anyway.
 */
export const SelectAll = Extension.create({
  name: 'selectAll',
  addProseMirrorPlugins() {
    let isPointerDown = false
    let isSelectingAll = false
    const endPress = () => {
      isPointerDown = false
    }
    const createSelectionBetween = (_: unknown, $anchor: ResolvedPos, $head: ResolvedPos) => {
      const all = selectWholeText($anchor.doc)
      // Firefox selects the children of the editor.
      const isSelected = $anchor.pos === 0 && $head.pos === $anchor.doc.content.size
      const isTextSelected = isSelectingAll && $anchor.pos === all?.anchor && $head.pos === all.head
      return isSelected || isTextSelected ? all : null
    }
    const handleDOMEvents = {
      pointerdown: (_: unknown, { button }: PointerEvent) => {
        isPointerDown = button === 0
      },
      pointerup: endPress,
      pointercancel: endPress,
      // Safari also reports the editor as the target if people begin to drag beside the text.
      selectstart: ({ dom }: { dom: Element }, { target }: Event) => {
        isSelectingAll = target === dom && !isPointerDown
      },
    }
    return [new Plugin({ props: { handleDOMEvents, createSelectionBetween } })]
  },
})
