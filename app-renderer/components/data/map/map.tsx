import { type ReactNode, useEffect, useEffectEvent, useRef, useState } from 'react';
import type { ComponentRendererProps } from '#app-renderer/context/component-props.ts';
import { lazyModule, useLazyModule } from '#app-renderer/widgets/lazy-module.ts';
import { interpolate } from '#platform/dsl/expression/templates.ts';
import { type MapItem, readMapData } from './map-data.ts';
import type { MapView } from './map-view.ts';

const mapModule = lazyModule('Map', () => import('./map-view.ts'));

const HEIGHTS = { sm: 'h-56', md: 'h-80', lg: 'h-[32rem]' };

export function MapComponent({ node, evalCtx, dispatch }: ComponentRendererProps<'Map'>): ReactNode {
  const { height = 'md', zoom, onMarkerClick } = node;
  const module = useLazyModule(mapModule);
  const element = useRef<HTMLDivElement>(null);
  const [view, setView] = useState<MapView>();
  const [tiles] = useState(node.tiles);

  const onItemClick = useEffectEvent((item: MapItem) => {
    if (onMarkerClick?.length) dispatch(onMarkerClick, { ...evalCtx, this: item });
  });
  useEffect(() => {
    if (!module || !element.current) return;
    try {
      const created = new module.MapView(element.current, { tiles, onItemClick: item => onItemClick(item) });
      setView(created);
      return () => created.remove();
    } catch (error) {
      console.error('[Map]', error);
      return undefined;
    }
  }, [module, tiles]);

  const [markers, regions, lines, center] = [node.markers, node.regions, node.lines, node.center].map(template =>
    interpolate(template, evalCtx),
  );
  const data = readMapData({ markers, regions, lines, center, zoom });
  // Equal data must not close the open popup or undo the user's panning.
  const signature = JSON.stringify(data);
  // biome-ignore lint/correctness/useExhaustiveDependencies: the signature stands for the data
  useEffect(() => view?.show(data), [view, signature]);

  return (
    <div
      className={`kivo-map isolate w-fill overflow-hidden rounded-lg border border-border bg-muted/40 shadow-app ${HEIGHTS[height]}`}
    >
      {/* The library adds classes to this element, so React must never update them. */}
      <div ref={element} className="size-full" />
    </div>
  );
}
