import { html } from '../../ui/html.ts';
import { iconButton } from '../../ui/icons.ts';
import { render } from '../../ui/render.ts';
import { t } from '../../ui/texts.ts';
import { PANES } from './plan.ts';

/** The formula bar, the cells in their panes, and the foot with tabs, figures and zoom. */
export function createFrame() {
  const el = document.createElement('div');
  el.className = 'xr-root';
  const pane = () => html`
    <div class="xr-q"><div class="xr-l">
      <div class="xr-lines"></div><div class="xr-cells"></div><div class="xr-objs"></div><div class="xr-marks"></div>
    </div></div>`;
  const head = (name: string) => html`<div class="xr-hc" data-head="${name}"><div class="xr-l"></div></div>`;
  const small = { size: 16 as const, look: 'small' };
  render(
    el,
    html`
      <div class="xr-fbar">
        <b class="xr-name" title="${t('fm.xr.nameBox')}"></b>
        <span class="xr-fx" title="${t('fm.xr.formula')}">fx</span>
        <span class="xr-fval"></span>
        <span class="xr-info" role="status"></span>
      </div>
      <div class="xr-main">
        <div class="xr-vp" role="grid" tabindex="-1">
          <div class="xr-sp"><div class="xr-pane">
            ${PANES.map(pane)}
            ${['columns', 'frozen-columns', 'rows', 'frozen-rows'].map(head)}
            <div class="xr-corner"></div>
            <i class="xr-frz"></i><i class="xr-frz"></i>
            <textarea class="xr-edit" rows="1" spellcheck="false" autocomplete="off"></textarea>
            <div class="xr-over"></div>
          </div></div>
        </div>
        <div class="xr-msg" hidden></div>
      </div>
      <div class="xr-foot">
        <div class="sheet-tabs" role="tablist" aria-label="${t('fm.xr.sheets')}"></div>
        <div class="xr-stat" role="status"></div>
        <div class="xr-zoom">
          ${iconButton('minus', t('fm.xr.zoomOut'), html`data-zoom="-1" data-steps`, small)}
          <button class="xr-zl" data-zoom="0" title="${t('fm.xr.zoomReset')}"></button>
          ${iconButton('plus', t('fm.xr.zoomIn'), html`data-zoom="1" data-steps`, small)}
        </div>
      </div>`,
  );
  const part = <E extends HTMLElement = HTMLElement>(name: string) => el.querySelector<E>(`.${name}`)!;
  return {
    el,
    name: part('xr-name'),
    value: part('xr-fval'),
    info: part('xr-info'),
    main: part('xr-main'),
    /** Scrolls; its sizer is as large as the sheet, and the pane stays where it is. */
    vp: part('xr-vp'),
    sizer: part('xr-sp'),
    pane: part('xr-pane'),
    panes: [...el.querySelectorAll<HTMLElement>('.xr-q')],
    corner: part('xr-corner'),
    freezes: [...el.querySelectorAll<HTMLElement>('.xr-frz')],
    box: part<HTMLTextAreaElement>('xr-edit'),
    over: part('xr-over'),
    message: part('xr-msg'),
    tabs: part('sheet-tabs'),
    figures: part('xr-stat'),
    zoom: part('xr-zoom'),
    zoomLabel: part('xr-zl'),
  };
}
export type Frame = ReturnType<typeof createFrame>;
