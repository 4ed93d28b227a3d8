/** The texts that the browser has translated, and what it shows in their place. */
const translations = new WeakMap<Node, Element>()

/**
 * A browser that translates the page takes its texts out and puts `font` elements there. React goes on changing the
 * texts that it made: nobody would see that, and the page would end when it takes one away. So a text comes back as soon
 * as React needs it, and is translated anew.
 */
export function supportPageTranslation(page: Document = document): void {
  let isTranslated = false
  const observer = new MutationObserver((changes) => {
    for (const { target, removedNodes, addedNodes, previousSibling, nextSibling } of changes) {
      if (target instanceof Text) restoreText(target)
      for (const text of removedNodes) {
        if (!(text instanceof Text) || text.isConnected) continue
        const translation = [addedNodes[0], previousSibling, nextSibling].find(isFont)
        if (!translation) continue
        translations.set(text, translation)
        observer.observe(text, { characterData: true })
        if (!isTranslated) restoreBeforeDomChanges()
        isTranslated = true
      }
    }
  })
  observer.observe(page, { childList: true, subtree: true })
}

function isFont(node: Node | null | undefined): node is Element {
  return node instanceof Element && node.localName === 'font'
}

function restoreText(text: Node): void {
  translations.get(text)?.replaceWith(text)
  translations.delete(text)
}

function restoreBeforeDomChanges(): void {
  const { removeChild, insertBefore } = Node.prototype
  Node.prototype.removeChild = function <Child extends Node>(this: Node, child: Child): Child {
    restoreText(child)
    return removeChild.call(this, child) as Child
  }
  Node.prototype.insertBefore = function <Child extends Node>(this: Node, child: Child, next: Node | null): Child {
    if (next) restoreText(next)
    return insertBefore.call(this, child, next) as Child
  }
}
