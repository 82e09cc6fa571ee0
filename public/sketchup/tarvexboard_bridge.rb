# Registers the extension with SketchUp.
require 'sketchup.rb'
require 'extensions.rb'

module TarvexboardBridge
  unless file_loaded?(__FILE__)
    extension = SketchupExtension.new('Tarvexbrd Bridge', 'tarvexboard_bridge/main')
    extension.description = 'Takes in 3D models that Tarvexbrd sends from its boards.'
    extension.version = '1.0.0'
    Sketchup.register_extension(extension, true)
    file_loaded(__FILE__)
  end
end
