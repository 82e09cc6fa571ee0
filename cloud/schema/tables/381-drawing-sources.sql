-- The image on the board from which a document was created, and its node. Drawing on the same image again opens the
-- document, also on another computer.
alter table api.drawing_documents
  add column source_asset_id text generated always as (manifest ->> 'sourceAssetId') stored,
  add column source_node_id text generated always as (manifest ->> 'sourceNodeId') stored;
