// The gallery shows the markup of all parts without their components, which would bring their style sheets along.
import.meta.glob(['../../**/*.css', '!../../styles/**', '!../../dist/**'], { eager: true })
