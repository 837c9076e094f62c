import { type Component, defineAsyncComponent, defineComponent, h } from 'vue';

/** A dialog whose code is fetched when `showModel` first asks for it. */
export function lazyDialog<Dialog extends Component>(load: () => Promise<{ default: Dialog }>): Dialog {
  const dialog: Component = defineAsyncComponent(load);
  return defineComponent({
    inheritAttrs: false,
    props: { showModel: Boolean },
    setup(props, { attrs, slots }) {
      let isWanted = false;
      return () => {
        isWanted ||= props.showModel;
        return isWanted ? h(dialog, { ...attrs, ...props }, slots) : null;
      };
    },
  }) as Component as Dialog;
}
